/** Passkeys for the user's own apps. What is missing, or of another kind, counts as not said. */
import { z } from 'zod';
import type { PasskeyAssertion, PasskeyChoice, PasskeyCreateResult } from '../../passkeys.ts';
import { call } from '../declared.ts';

const text = z.string().catch('');
const texts = z.array(text).catch([]);
const user = z.object({ id: text, name: text, displayName: text });
const parameter = z.object({ alg: z.number().nullable().catch(null) });

const rule = { from: ['page'], accounts: 'every', pageItself: true, grant: null } as const;

export const webauthn = {
  'webauthn.create': call<PasskeyCreateResult>()({
    ...rule,
    takes: z.object({
      rpId: text,
      user: user.catch({ id: '', name: '', displayName: '' }),
      /** The kinds of keys that the site takes. */
      pubKeyCredParams: z.array(parameter.catch({ alg: null })).catch([]),
      excludeCredentials: texts,
    }),
  }),
  'webauthn.get': call<PasskeyAssertion>()({
    ...rule,
    takes: z.object({ rpId: text, clientDataJSON: text, allowCredentials: texts }),
  }),
  'webauthn.list': call<{ credentials: PasskeyChoice[] }>()({ ...rule, takes: z.object({ rpId: text }) }),
  'webauthn.delete': call<{ ok: boolean }>()({ ...rule, takes: z.object({ credentialId: text }) }),
};
