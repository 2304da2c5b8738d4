/** Pages of web apps that work on without a tab. */
import { z } from 'zod';
import { call, everyKind } from '../declared.ts';

/** No permission is needed here: an app first checks whether such pages can run at all. */
const rule = { from: everyKind, accounts: 'first', grant: null } as const;

export const workerCalls = {
  'workers.register': call<{ id: string }>()({
    ...rule,
    takes: () => z.object({ path: z.string(), boot: z.boolean().optional() }),
  }),
  'workers.unregister': call<void>()({ ...rule, takes: () => z.object({ id: z.string() }) }),
  'workers.list': call<{ ids: string[] }>()({ ...rule, takes: () => z.unknown() }),
};
