import type { z } from 'zod';

/** Says for people what is wrong with a record, each time with the field's name. */
export const wrongFields = ({ issues }: z.ZodError): string =>
  issues.map(({ path, message }) => [path.join('.'), message].filter(Boolean).join(': ')).join('; ');
