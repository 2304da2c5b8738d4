/**
 * All places where this device is registered. It is registered for as long as it has the account's key and the user lets other devices
 * in.
 */
import { isTrustedOrigin, type Settings } from '../../shared/settings.ts';
import { log } from '../base/ulog.ts';
import type { HubHandlers } from './connection.ts';
import { errorMessage } from './protocol.ts';
import { iceServersFor, type ProxyHostHandle, type ProxyHostOptions, startProxyHost, wsUrlFor } from './proxy-host.ts';
import { loadProxyPrefs, proxyDeviceLabel, saveProxyPrefs } from './proxy-prefs.ts';

export type DeviceHostsDeps = {
  settings: Settings;
  deviceId: () => string;
  /** The token of the account's sign-in at this site; empty if there is none. */
  tokenFor(origin: string): Promise<string>;
  handlersFor(site: string): HubHandlers;
  /** Called when other devices can reach this one. They should then also reach it when all windows are closed. */
  registered(): void;
  start?: (options: ProxyHostOptions) => Promise<ProxyHostHandle>;
};

const AGAIN_MS = 30_000;

export class DeviceHosts {
  readonly #deps: DeviceHostsDeps;
  /** Registrations by site; null while one is in progress. */
  readonly #hosts = new Map<string, ProxyHostHandle | null>();
  readonly #noted = new Set<string>();
  readonly #watchers = new Set<() => void>();
  #msk: Uint8Array | null = null;
  /** Whether the user lets other devices connect. Cached from the file, since every call of an app checks it. */
  #isAllowed = false;
  /** Aborted to end all current connections. Later ones get a new controller. */
  #round = new AbortController();
  #timer: NodeJS.Timeout | null = null;

  constructor(deps: DeviceHostsDeps) {
    this.#deps = deps;
  }

  get msk(): Uint8Array | null {
    return this.#msk;
  }

  /** Sets the account's key. Null if this device no longer has one. */
  useKey(msk: Uint8Array | null): void {
    this.#stopAll();
    this.#msk = msk;
    this.#isAllowed = loadProxyPrefs().hostEnabled;
    if (msk) this.#startGeneric();
  }

  setHostEnabled(hostEnabled: boolean): void {
    saveProxyPrefs({ ...loadProxyPrefs(), hostEnabled });
    this.#isAllowed = hostEnabled;
    if (!hostEnabled) this.#stopAll();
    else if (this.#msk && !this.#hosts.has(this.#generic)) this.#startGeneric();
  }

  /** Saves a new name for this device. Existing registrations keep the old name until the next start. */
  setDeviceLabel(deviceLabel: string): void {
    saveProxyPrefs({ ...loadProxyPrefs(), deviceLabel });
  }

  /** The sites whose pages on other devices are currently connected. */
  get activeOrigins(): string[] {
    return [...new Set([...this.#hosts.values()].flatMap((host) => host?.origins ?? []))];
  }

  /** Calls the listener when a device connects or disconnects. */
  onChange(listener: () => void): () => void {
    this.#watchers.add(listener);
    return () => void this.#watchers.delete(listener);
  }

  /** Registers this device at an app's own site, for that app only. Does nothing if already registered there. */
  async ensure(origin: string): Promise<void> {
    if (!this.#msk || !this.#isAllowed || this.#hosts.has(origin) || !isTrustedOrigin(origin, this.#deps.settings))
      return;
    await this.#ensure(origin, () => origin); // regardless of the origin that its server reports
  }

  end(): void {
    this.#msk = null;
    this.#stopAll();
  }

  get #generic(): string {
    return this.#deps.settings.rendezvousOrigin;
  }

  #startGeneric(): void {
    const attempt = () => {
      if (this.#hosts.get(this.#generic)) return this.#rest();
      void this.#ensure(this.#generic, (clientOrigin) => clientOrigin);
    };
    this.#rest();
    this.#timer = setInterval(attempt, AGAIN_MS).unref();
    attempt();
  }

  #rest(): void {
    if (this.#timer) clearInterval(this.#timer);
    this.#timer = null;
  }

  async #ensure(origin: string, siteOf: (clientOrigin: string) => string): Promise<void> {
    if (this.#hosts.has(origin)) return;
    const skip = (why: string) => this.#note(origin, `skip: ${why}`);
    if (!this.#isAllowed) return skip('hostEnabled=false');
    const msk = this.#msk;
    if (!msk) return skip('no MSK (not enrolled)');
    const appUrl = wsUrlFor(origin);
    if (!appUrl) return skip('no wsUrl');
    const { signal } = this.#round;
    const { settings, deviceId, tokenFor, handlersFor, registered, start = startProxyHost } = this.#deps;
    const token = await tokenFor(origin).catch(() => '');
    if (!token) return skip('no auth_token cookie');
    if (this.#hosts.has(origin) || signal.aborted) return;
    this.#hosts.set(origin, null);
    const deviceLabel = proxyDeviceLabel();
    log(`[hostHub] starting at ${origin} (deviceId=${deviceId()} deviceLabel="${deviceLabel}")`);
    try {
      const iceServers = await iceServersFor(origin, token, settings.stunHost);
      const host = await start({
        ...{ appUrl, token, deviceId: deviceId(), deviceLabel, msk, iceServers, signal },
        ...{ siteOf, handlersFor },
        changed: () => this.#changed(),
      });
      if (signal.aborted) return host.stop();
      this.#hosts.set(origin, host);
      log(`[hostHub] ✓ registered as host for ${origin}`);
      registered();
    } catch (error) {
      if (signal.aborted) return;
      this.#hosts.delete(origin);
      log(`[hostHub] ✗ startProxyHost failed for ${origin}:`, errorMessage(error));
    }
  }

  #stopAll(): void {
    this.#rest();
    this.#round.abort();
    this.#round = new AbortController();
    const hosts = [...this.#hosts.values()];
    this.#hosts.clear();
    for (const host of hosts) host?.stop();
    this.#changed();
  }

  #changed(): void {
    for (const watcher of [...this.#watchers]) watcher();
  }

  /** Logs each message once, since every call of an app can cause it. */
  #note(origin: string, message: string): void {
    const text = `${message} (origin=${origin})`;
    if (this.#noted.has(text)) return;
    this.#noted.add(text);
    log(`[hostHub] ${text}`);
  }
}
