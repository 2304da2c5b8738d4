/** Passkeys for the user's own apps. What is missing, or of another kind, counts as not said. */
import { z } from 'zod';
import type { PasskeyAssertion, PasskeyChoice, PasskeyCreateResult } from '../../passkeys.ts';
import { call } from '../declared.ts';

const rule = { from: ['page'], accounts: 'every', pageItself: true, grant: null } as const;
const text = () => z.string().catch('');
const texts = () => z.array(text()).catch([]);

export const webauthn = {
  'webauthn.create': call<PasskeyCreateResult>()({
    ...rule,
    takes: () =>
      z.object({
        rpId: text(),
        user: z.object({ id: text(), name: text(), displayName: text() }).catch({ id: '', name: '', displayName: '' }),
        pubKeyCredParams: z.array(z.object({ alg: z.number() }).catch({ alg: 0 })).catch([]),
        excludeCredentials: texts(),
      }),
  }),
  'webauthn.get': call<PasskeyAssertion>()({
    ...rule,
    takes: () => z.object({ rpId: text(), clientDataJSON: text(), allowCredentials: texts() }),
  }),
  'webauthn.list': call<{ credentials: PasskeyChoice[] }>()({ ...rule, takes: () => z.object({ rpId: text() }) }),
  'webauthn.delete': call<{ ok: boolean }>()({ ...rule, takes: () => z.object({ credentialId: text() }) }),
};
