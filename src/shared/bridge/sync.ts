/** The user's other devices, and the key that only they have. */
import { accountWindows, type Refused, request, state } from './declared.ts';

export type DeviceSession = {
  sessionId: string;
  /** A word such as "linux". */
  platform: string;
  /** The device's name; empty while it cannot be read. */
  name: string;
  /** When the device was seen last, by the clock of the service, in milliseconds; 0 for never. */
  lastSeen: number;
  warmTabs: number;
  bgTasks: number;
  appVersion: string;
};

/**
 * Why the other devices are out of reach: nobody is signed in or sync is switched off, there is no keyring for the key, the service
 * does not answer, or this device has no key yet.
 */
export type SyncHindrance = 'off' | 'no-keyring' | 'offline' | 'unpaired';

export type DeviceList = {
  sessions: DeviceSession[];
  /** The id of this device. */
  selfId: string | null;
  enabled: boolean;
  localOnly?: true;
  reason?: string;
  error?: string;
  hindrance?: SyncHindrance;
  /** What a device that has the key shows while this one waits for it. */
  code?: string;
};

export type DeviceTab = { id: string; app: string; url: string; title: string; favicon?: string; order: number };
/** What has changed in a device's dock since the version `since`, or a part of that. With `more`, ask for the rest with this version. */
export type DeviceSnapshot = {
  apps: { id: string; title: string; icon?: string }[];
  tabs: DeviceTab[];
  /** Ids of tabs that were closed after the version `since`. */
  gone: string[];
  /** `tabs` are all that the device has: those known before do not count. */
  whole: boolean;
  version: number;
  more: boolean;
  error?: string;
};

/** Whatever happens next is asked and told in native boxes. */
const recoveryKey = request<() => Refused | null>({ from: accountWindows });

type Sent = { ok: boolean; reason?: string };

export const syncBridge = {
  commands: {
    'sessions-list': request<() => DeviceList>({
      from: accountWindows,
      refused: { sessions: [], selfId: null, enabled: false, localOnly: true, reason: 'private-window' },
    }),
    'sessions-snapshot': request<(device: { sessionId: string; since?: number }) => DeviceSnapshot | Refused>({
      from: accountWindows,
    }),
    'sessions-open-here': request<(tab: { url: string }) => Sent>({
      from: accountWindows,
      perMinute: 30,
    }),
    'sessions-send-tab': request<(tab: { toSessionId: string; url: string; title: string }) => Sent>({
      from: accountWindows,
      perMinute: 10,
    }),
    'sessions-shutdown': request<(device: { sessionId: string }) => Sent>({
      from: accountWindows,
      perMinute: 10,
    }),
    /** Asks the account's other devices for its key. */
    'sessions-pair': request<() => Sent>({ from: accountWindows, perMinute: 10 }),
    'sync-set-passphrase': recoveryKey,
    'sync-recover-passphrase': recoveryKey,
    'sync-destroy-key': recoveryKey,
  },
  events: {
    /**
     * Something has changed on the device that is named, or in the list of devices when none is. Told to windows that have asked lately.
     */
    'vantle:sessions-changed': state<[change: { sessionId: string | null }]>('record'),
  },
};
