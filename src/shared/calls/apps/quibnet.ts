/**
 * The Quibnet service for the user's own apps, over the line that the browser has to it anyway: what they ask it, what they stream,
 * and what they seal for the account's other devices.
 */
import { z } from 'zod';
import { call } from '../declared.ts';

const rule = { from: ['page', 'task'], accounts: 'first', grant: null } as const;
const id = () => z.string().min(1).max(200);
const text = () => z.string().max(8_000_000);

export const quibnet = {
  /** `requestId` is chosen by the caller, for canceling. */
  'quibnet.request': call<unknown>()({
    ...rule,
    takes: () => z.object({ requestId: id().optional(), op: z.string(), input: z.unknown().optional() }),
  }),
  'quibnet.cancelRequest': call()({ ...rule, takes: () => z.object({ requestId: id() }) }),
  /** Messages from the service on this stream arrive as "quibnet.stream:ID". */
  'quibnet.openStream': call<{ id: string }>()({ ...rule, takes: () => z.unknown() }),
  'quibnet.sendStream': call()({
    ...rule,
    takes: () => z.object({ id: id(), type: z.string().regex(/^(stt|tts):/), data: z.unknown().optional() }),
  }),
  'quibnet.closeStream': call()({ ...rule, takes: () => z.object({ id: id() }) }),

  'sync.sealDoc': call<{ ciphertext: string; nonce: string; keyId: string }>()({
    ...rule,
    takes: () => z.object({ context: z.string(), json: text() }),
  }),
  /** Null if the document can't be decrypted with the account's key. */
  'sync.openDoc': call<{ json: string | null }>()({
    ...rule,
    takes: () => z.object({ context: z.string(), ciphertext: text(), nonce: z.string() }),
  }),
  'sync.blindIndex': call<{ index: string }>()({ ...rule, takes: () => z.object({ value: text() }) }),
};
