import type { z } from 'zod';

/** Describes what is wrong with a record in readable form, always with the field's name. */
export const wrongFields = ({ issues }: z.ZodError): string =>
  issues.map(({ path, message }) => [path.join('.'), message].filter(Boolean).join(': ')).join('; ');
