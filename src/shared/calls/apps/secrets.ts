/** Texts of a web app that only the system's keyring can open. */
import { z } from 'zod';
import { call, everyKind } from '../declared.ts';

const rule = { from: everyKind, accounts: 'first', grant: 'secrets' } as const;
const key = () => z.string().min(1).max(500);

export const secrets = {
  'secrets.get': call<{ value: string | null }>()({ ...rule, takes: () => z.object({ key: key() }) }),
  'secrets.set': call<void>()({ ...rule, takes: () => z.object({ key: key(), value: z.string().max(1_000_000) }) }),
  'secrets.delete': call<void>()({ ...rule, takes: () => z.object({ key: key() }) }),
  'secrets.list': call<{ keys: string[] }>()({ ...rule, takes: () => z.unknown() }),
};
