/**
 * How an app here makes itself known to another device of the user, and knows that device. The key by which both do it stays with the
 * browser: a tag of it for the fingerprint of one end is all that the app gets, and that holds for its own site alone. A page only
 * ever asks other devices: who could sign as one that is asked would pass for the user's computer.
 */
import { z } from 'zod';
import { call } from '../declared.ts';

const rule = { from: ['page'], accounts: 'first', grant: null } as const;

export const proxyCalls = {
  'proxy.signFingerprint': call<{ tag: string }>()({
    ...rule,
    takes: () => z.object({ role: z.literal('client'), fingerprint: z.string() }),
  }),
  'proxy.verifyFingerprint': call<{ ok: boolean }>()({
    ...rule,
    takes: () => z.object({ role: z.enum(['client', 'host']), fingerprint: z.string(), tag: z.string().default('') }),
  }),
  'proxy.self': call<{ deviceId: string; deviceLabel: string }>()({ ...rule, takes: () => z.unknown() }),
};
