/**
 * How an app here makes itself known to another device of the user, and knows that device. The key by which both do it stays with the
 * browser: a tag of it for the fingerprint of one end is all that the app gets.
 */
import { z } from 'zod';
import { call } from '../declared.ts';

const rule = { from: ['page'], accounts: 'first', grant: null } as const;
const end = { role: z.enum(['client', 'host']), fingerprint: z.string() };

export const proxyCalls = {
  'proxy.signFingerprint': call<{ tag: string }>()({ ...rule, takes: () => z.object(end) }),
  'proxy.verifyFingerprint': call<{ ok: boolean }>()({
    ...rule,
    takes: () => z.object({ ...end, tag: z.string().default('') }),
  }),
  'proxy.self': call<{ deviceId: string; deviceLabel: string }>()({ ...rule, takes: () => z.unknown() }),
};
