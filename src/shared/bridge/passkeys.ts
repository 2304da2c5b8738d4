import type { Passkey } from '../records.ts';
import { accountWindows, confirmed, request } from './declared.ts';

export const passkeysBridge = {
  commands: {
    /** `pin`: whether a PIN is set. */
    'passkey-list': request<() => { passkeys: Passkey[]; available: boolean; pin?: boolean; reason?: string }>({
      from: accountWindows,
      refused: { passkeys: [], available: false, reason: 'private-window-unsupported' },
    }),
    /** Sets or changes the PIN in a native dialog. */
    'passkey-pin': request<() => { ok: boolean; reason?: string }>({ from: accountWindows }),
    'passkey-delete': confirmed<(passkey: { credentialId: string }) => { ok: boolean; reason?: string }>(
      {
        title: 'Delete passkey',
        message: 'Permanently delete this passkey?',
        detail:
          'You will no longer be able to sign in to that site with this device unless you have another way in. This cannot be undone.',
        button: 'Delete',
        declined: { ok: false, reason: 'cancelled' },
      },
      { from: accountWindows },
    ),
  },
};
