import type { Passkey } from '../records.ts';
import { accountWindows, confirmed, request } from './declared.ts';

export const passkeysBridge = {
  commands: {
    'passkey-list': request<
      () => { passkeys: Passkey[]; available: boolean; sync?: boolean; profileLocal?: true; reason?: string }
    >({
      from: accountWindows,
      refused: { passkeys: [], available: false, reason: 'private-window-unsupported' },
      absent: { passkeys: [], available: false, reason: 'secure-storage-unavailable' },
    }),
    'passkey-delete': confirmed<(passkey: { credentialId: string }) => { ok: boolean; reason?: string }>(
      {
        title: 'Delete passkey',
        message: 'Permanently delete this passkey?',
        detail:
          'You will no longer be able to sign in to that site with this device unless you have another way in. This cannot be undone.',
        button: 'Delete',
        declined: { ok: false, reason: 'cancelled' },
      },
      { from: accountWindows, absent: { ok: false, reason: 'secure-storage-unavailable' } },
    ),
  },
};
