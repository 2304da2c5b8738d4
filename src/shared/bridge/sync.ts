/** The user's other devices, and the key that only they have. */
import { accountWindows, type Refused, request, state } from './declared.ts';

export type DeviceSession = {
  sessionId: string;
  /** The operating system, such as "linux". */
  platform: string;
  /** The device's name; empty if it can't be read. */
  name: string;
  /** When the device was last seen, in milliseconds by the service's clock; 0 for never. */
  lastSeen: number;
  warmTabs: number;
  bgTasks: number;
  appVersion: string;
};

/**
 * Why the other devices can't be reached: nobody is signed in or sync is off, there is no keyring for the key, the service does not
 * respond, or this device has no key yet.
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
  /** The code shown by a device that has the key while this one waits for it. */
  code?: string;
};

export type DeviceTab = { id: string; app: string; url: string; title: string; favicon?: string; order: number };
/** Changes to a device's dock since the version `since`, or a part of them. If `more` is set, request the rest with this version. */
export type DeviceSnapshot = {
  apps: { id: string; title: string; icon?: string }[];
  tabs: DeviceTab[];
  /** Ids of tabs closed after the version `since`. */
  gone: string[];
  /** `tabs` are all tabs of the device, replacing those known before. */
  whole: boolean;
  version: number;
  more: boolean;
  error?: string;
};

/** Everything that follows happens in native dialogs. */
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
    /** Something has changed on the given device, or in the list of devices if null. Sent to windows that have asked recently. */
    'vantle:sessions-changed': state<[change: { sessionId: string | null }]>('record'),
  },
};
