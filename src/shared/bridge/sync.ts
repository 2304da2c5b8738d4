/** The user's other devices, and the key that only they have. */
import { accountWindows, type Refused, request, unanswered } from './declared.ts';

const recoveryKey = request<() => Refused | null>({
  from: accountWindows,
  absent: { ok: false, reason: 'unavailable' },
});

export const syncBridge = {
  commands: {
    'sessions-list': request<
      () => { sessions: unknown[]; selfId: string | null; enabled: boolean; localOnly?: true; reason?: string }
    >({
      from: accountWindows,
      refused: { sessions: [], selfId: null, enabled: false, localOnly: true, reason: 'private-window' },
      absent: null,
    }),
    'sessions-open-here': unanswered(accountWindows, { perMinute: 30 }),
    'sessions-send-tab': unanswered(accountWindows, { perMinute: 10 }),
    'sessions-shutdown': unanswered(accountWindows, { perMinute: 10 }),
    'sessions-snapshot': unanswered(accountWindows),
    'sync-set-passphrase': recoveryKey,
    'sync-recover-passphrase': recoveryKey,
    'sync-destroy-key': recoveryKey,
  },
};
