/** Answers the Devices panel: which devices there are, what is open on each, and what the user does with it. */
import type { Window } from '../../platform/index.ts';
import type { DeviceList, DeviceSnapshot } from '../../shared/bridge/sync.ts';
import type { Identity } from '../identities/index.ts';
import { type Commands, perIdentity, type Shell, tell } from '../shell/index.ts';
import { DeviceTabs } from './device-dock.ts';
import { isPage } from './from-devices.ts';
import type { IdentitySync } from './index.ts';

/** How long another device is watched after the last request. The panel asks every 15 seconds while it is open. */
const LOOKING_MS = 45_000;
/** How long a new window waits for the connection before it reports that there is none. */
const CONNECTING_MS = 3000;
const FIRST_TABS_MS = 10_000;
/** How long to wait for a newer list if there is an older one to show. */
const NEWER_MS = 1000;

const NOT_HERE = { ok: false, reason: 'sync-disabled' };
const BAD_ARGUMENTS = { ok: false, reason: 'bad-args' };
/** Returned immediately if there is no connection: a queued request would be sent after the user has given up. */
const OFFLINE = { ok: false, reason: 'offline' };

type Look = { tabs: DeviceTabs; first: Promise<void>; stop(): void; last: number };

/** An account's devices, as its windows see them. */
class Devices {
  readonly #sync: IdentitySync;
  readonly #looks = new Map<string, Look>();
  readonly #windows = new Map<Window, number>();
  #known: DeviceList['sessions'] = [];

  constructor(sync: IdentitySync, identity: Identity) {
    this.#sync = sync;
    const { ends } = identity;
    ends.defer(sync.onState(() => this.#tell(null)));
    const { engine } = sync;
    if (engine)
      ends.defer(
        engine.trackSessions((sessions) => {
          if (engine.key) this.#known = sessions; // without a key, the devices' names can't be read, so the older list stays
          this.#tell(null);
        }),
      );
    ends.defer(() => {
      for (const { stop } of this.#looks.values()) stop();
    });
    const timer = setInterval(() => this.#lookAway(), LOOKING_MS).unref();
    ends.defer(() => clearInterval(timer));
  }

  async list(window: Window): Promise<DeviceList> {
    this.#windows.set(window, Date.now());
    await this.#connecting();
    const { state, engine } = this.#sync;
    const nobody = { sessions: [], selfId: null, enabled: false };
    if (!engine || state.is === 'off' || state.is === 'signed-out') return { ...nobody, hindrance: 'off' };
    if (state.is === 'no-keyring') return { ...nobody, hindrance: 'no-keyring' };
    const selfId = engine.deviceId;
    if (state.is === 'asking') return { ...nobody, selfId, hindrance: 'unpaired', code: state.code };
    if (state.is === 'refused')
      return { ...nobody, selfId, hindrance: 'unpaired', ...(state.by === 'other' && { reason: 'refused' }) };
    try {
      if (engine.connected) {
        const newer = engine.sessionList().then((sessions) => void (this.#known = sessions));
        await (this.#known.length > 0 ? Promise.race([newer, later(NEWER_MS)]) : newer);
      }
      return {
        sessions: this.#known,
        selfId,
        enabled: true,
        ...(!engine.connected && { hindrance: 'offline' as const }),
      };
    } catch (error) {
      return { sessions: this.#known, selfId, enabled: true, error: (error as Error).message };
    }
  }

  async tabsOf(sessionId: string, since: number, window: Window): Promise<DeviceSnapshot> {
    this.#windows.set(window, Date.now());
    const look = this.#looks.get(sessionId) ?? this.#look(sessionId);
    look.last = Date.now();
    const isThere = await Promise.race([look.first.then(() => true), later(FIRST_TABS_MS)]);
    const error = isThere && this.#sync.engine?.connected ? {} : { error: 'No connection to the service.' };
    return { ...look.tabs.since(since), ...error };
  }

  #look(sessionId: string): Look {
    const tabs = new DeviceTabs();
    const first = Promise.withResolvers<void>();
    const stop = this.#sync.engine!.watchSession(sessionId, (dock) => {
      const isNew = tabs.take(dock);
      first.resolve();
      if (isNew) this.#tell(sessionId);
    });
    const look = { tabs, first: first.promise, stop, last: Date.now() };
    this.#looks.set(sessionId, look);
    return look;
  }

  #lookAway(): void {
    const since = Date.now() - LOOKING_MS;
    for (const [sessionId, { last, stop }] of this.#looks) {
      if (last > since) continue;
      stop();
      this.#looks.delete(sessionId);
    }
    for (const [window, last] of this.#windows) if (last < since) this.#windows.delete(window);
  }

  #tell(sessionId: string | null): void {
    for (const window of this.#windows.keys()) void tell(window, 'vantle:sessions-changed', { sessionId });
  }

  async #connecting(): Promise<void> {
    const isOnItsWay = () => this.#sync.state.is === 'connecting';
    if (!isOnItsWay()) return;
    using stack = new DisposableStack();
    const settled = new Promise<void>((resolve) => {
      stack.defer(this.#sync.onState(() => isOnItsWay() || resolve()));
    });
    await Promise.race([settled, later(CONNECTING_MS)]);
  }
}

const later = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms).unref());

export const deviceCommands = (syncOf: (shell: Shell, identity: Identity) => IdentitySync | null): Commands => {
  const devices = perIdentity((identity, shell) => new Devices(syncOf(shell, identity)!, identity));
  /** The connection to the user's other devices, if there is one. */
  const engineOf = ({ shell, identity }: { shell: Shell; identity: Identity }) => {
    const engine = syncOf(shell, identity)?.engine;
    return engine?.key ? engine : null;
  };
  return {
    'sessions-list': ({ shell, identity, win }) => devices.of(shell, identity).list(win),
    'sessions-snapshot': async (context, { sessionId, since }) => {
      const { shell, identity, win } = context;
      if (typeof sessionId !== 'string' || !sessionId) return { ok: false, reason: 'bad-args' };
      if (!engineOf(context)) return { ok: false, reason: 'sync-disabled' };
      return devices.of(shell, identity).tabsOf(sessionId, Number(since) || 0, win);
    },
    'sessions-open-here': ({ send }, { url }) => {
      if (typeof url === 'string' && url) send('vantle:new-tab', { url, background: false });
      return { ok: true };
    },
    'sessions-send-tab': (context, { toSessionId, url, title }) => {
      const engine = engineOf(context);
      if (!engine) return NOT_HERE;
      if (typeof toSessionId !== 'string' || !toSessionId || typeof url !== 'string' || !url) return BAD_ARGUMENTS;
      if (!isPage(url)) return { ok: false, reason: 'only-here' };
      if (!engine.connected) return OFFLINE;
      return engine.envelopeSend(toSessionId, 'tab', { tab: { url, title: String(title ?? '') } });
    },
    'sessions-shutdown': (context, { sessionId }) => {
      const engine = engineOf(context);
      if (!engine) return NOT_HERE;
      if (!engine.connected) return OFFLINE;
      return typeof sessionId === 'string' && sessionId
        ? engine.envelopeSend(sessionId, 'shutdown', {})
        : BAD_ARGUMENTS;
    },
    'sessions-pair': ({ shell, identity }) => {
      const sync = syncOf(shell, identity);
      if (!sync?.engine) return NOT_HERE;
      sync.requestEnrollment();
      return { ok: true };
    },
  };
};
