/**
 * How an app here makes itself known to another device of the user, and knows that device. The key for this stays with the browser. The app
 * gets only a tag made with the key for the fingerprint of one end, and the tag holds for the app's own site alone. A page can make tags
 * only as the end that asks: with a tag of the end that is asked it would pass for the user's computer.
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
