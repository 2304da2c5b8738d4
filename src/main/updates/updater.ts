/**
 * Looks for newer versions, downloads them in the background, and installs them when that disturbs nobody: when the user says so, when
 * there is no window, after half an hour away, or when the browser quits.
 */
import type { Dialogs } from '../../platform/index.ts';
import type { UpdateStatus } from '../../shared/records.ts';
import { ArchiveFailure, type Progress } from '../base/archives.ts';
import { log } from '../base/ulog.ts';
import type { UpdateTrigger } from './outcome.ts';
import type { Release } from './releases.ts';

export type UpdateClient = {
  /** The address that is checked for newer versions. */
  readonly address: string;
  newest(): Promise<Release | null>;
  /** Downloads a version, which is then ready to use. */
  fetch(release: Release, progress: Progress): Promise<void>;
};

export type UpdaterDeps = {
  /** The version that is running. */
  version: string;
  /** Null if the program was not installed, or if there is no key to verify updates with. */
  client: UpdateClient | null;
  installed: boolean;
  /** A version that was installed but did not start. It is not installed again automatically. */
  failedVersion: string | null;
  tell(status: UpdateStatus): void;
  hasWindows(): boolean;
  /**
   * Whether a restart would be disruptive: private windows, and pages with typed text, playing media, or downloads, aren't closed unasked.
   */
  isBusy(): Promise<boolean>;
  /** Asks the user about typed text, and about anything that would not come back after a restart. */
  mayRestart(): Promise<boolean>;
  notify(title: string, body: string): void;
  messageBox: Dialogs['messageBox'];
  /** Quits and starts again. `atQuit` installs the version in between. */
  restart(options: { windows: boolean }): void;
  install(version: string, trigger: UpdateTrigger): void;
};

const FIRST_CHECK_MS = 5000;
const UPDATE_INTERVAL_MS = 10 * 60 * 1000;
const UPDATE_CHECK_THROTTLE_MS = 30_000;
const UPDATE_IDLE_MS = 30 * 60 * 1000;
/** The delay after a failure that would happen again with the same download. */
const PAUSE_MS = 6 * 60 * 60 * 1000;
const PROGRESS_MS = 250;
/** How long the notification is shown before the restart, so that the user can read it. */
const USER_HANDOVER_MS = 900;
const IDLE_HANDOVER_MS = 150;

export class Updater {
  status: UpdateStatus = { status: 'idle' };
  readonly #deps: UpdaterDeps;
  #found: Release | null = null;
  #checking: Promise<void> | null = null;
  #downloading: Promise<void> | null = null;
  #lastCheckAt = -Infinity;
  #pausedUntil = -Infinity;
  #focused = true;
  #leftAt = Date.now();
  #asking: Promise<void> | null = null;
  #idleTimer: NodeJS.Timeout | undefined;
  /** The version that was downloaded and is waiting to be installed: at a good moment, or at the latest when this run ends. */
  #ready: string | null = null;
  #trigger: UpdateTrigger = 'idle-auto';
  #leaving = false;

  constructor(deps: UpdaterDeps) {
    this.#deps = deps;
  }

  get canInstall(): boolean {
    return this.#deps.client !== null;
  }

  start(): () => void {
    if (!this.#deps.client) return () => {};
    const first = setTimeout(() => this.#look(), FIRST_CHECK_MS);
    const later = setInterval(() => {
      this.#look();
      void this.#maybeAutoInstall(); // whatever was busy may have finished
    }, UPDATE_INTERVAL_MS);
    return () => {
      clearTimeout(first);
      clearInterval(later);
      clearTimeout(this.#idleTimer);
      this.#atQuit();
    };
  }

  /** Call this when the user enters or leaves the browser's windows. */
  focusChanged(focused: boolean): void {
    if (this.#focused && !focused) this.#leftAt = Date.now();
    this.#focused = focused;
    clearTimeout(this.#idleTimer);
    if (!this.#deps.client) return;
    if (focused) this.#look();
    else this.#idleTimer = setTimeout(() => void this.#maybeAutoInstall(), UPDATE_IDLE_MS).unref();
  }

  /** Checks for a newer version at the user's request. Every outcome is shown, and only one such check runs at a time. */
  manualCheck(): Promise<void> {
    this.#asking ??= this.#checkWithBoxes().finally(() => {
      this.#asking = null;
    });
    return this.#asking;
  }

  /** Installs the newest version at the user's request, after downloading it if necessary. */
  async installNow(): Promise<void> {
    const { client, notify, restart, mayRestart } = this.#deps;
    if (!client) return;
    if (!this.#ready) {
      try {
        if (!this.#found) await this.#check();
        if (this.#found) await this.#download();
      } catch {
        return; // the status says why
      }
    }
    const version = this.#ready;
    if (!version || this.#leaving) return;
    this.#leaving = true;
    if (!(await mayRestart())) {
      this.#leaving = false;
      return;
    }
    this.#trigger = 'user-restart';
    this.#setStatus({ status: 'installing', version });
    notify(
      'Updating quibnet',
      `Installing ${version}. Windows may take a moment to verify it — quibnet will reopen automatically when it's done.`,
    );
    setTimeout(() => restart({ windows: true }), USER_HANDOVER_MS);
  }

  /** Reports that the last update did not start. */
  tellFailed(version: string): void {
    const message = `It did not start, so you are back on v${this.#deps.version}.`;
    this.#setStatus({ status: 'error', version, message });
  }

  async #checkWithBoxes(): Promise<void> {
    const { client, installed, version, messageBox } = this.#deps;
    if (!client) {
      const detail = installed
        ? "This copy has no update source with its publisher's key."
        : 'Automatic updates are only available in the installed app.';
      await messageBox({ type: 'info', message: 'Updates unavailable', detail });
      return;
    }
    if (this.#leaving) return;
    if (!this.#ready && !this.#downloading) {
      try {
        await this.#check();
      } catch (error) {
        const { message } = error as Error;
        console.error('[updater:manual-check]', JSON.stringify({ current: version, feed: client.address, message }));
        await messageBox({ type: 'error', message: 'Update check failed', detail: message });
        return;
      }
    }
    if (!this.#found) {
      await messageBox({
        type: 'info',
        message: "You're up to date",
        detail: `quibnet ${version} is the latest version.`,
      });
      return;
    }
    const answer = await messageBox({
      type: 'info',
      message: 'An update is available',
      detail: `quibnet ${this.#found.version} is available (you have ${version}). Download and install now?`,
      buttons: ['Later', 'Install Now'],
      defaultId: 0,
      cancelId: 0,
    });
    if (answer !== 1) return;
    try {
      await this.#download();
    } catch (error) {
      await messageBox({ type: 'error', message: 'Download failed', detail: (error as Error).message });
      return;
    }
    await this.installNow();
  }

  /** Checks for a newer version in the background, unless that was done recently. */
  #look(): void {
    const now = Date.now();
    const isRecent = Math.abs(now - this.#lastCheckAt) < UPDATE_CHECK_THROTTLE_MS; // the clock may have been set back
    if (this.#isUnderWay() || now < this.#pausedUntil || isRecent) return;
    this.#lastCheckAt = now;
    this.#check().catch((error: Error) => {
      console.error('[updater:auto-check]', JSON.stringify({ current: this.#deps.version, message: error.message }));
    });
  }

  /** Checks for a newer version and starts to download it. Calls during a check share its result. */
  #check(): Promise<void> {
    this.#checking ??= this.#ask().finally(() => {
      this.#checking = null;
    });
    return this.#checking;
  }

  async #ask(): Promise<void> {
    const { client, failedVersion } = this.#deps;
    this.#setStatus({ status: 'checking' });
    try {
      this.#found = await client!.newest();
    } catch (error) {
      this.#setStatus({ status: 'error', message: (error as Error).message || 'Update error' });
      throw error;
    }
    if (!this.#found || this.#found.version === failedVersion)
      return this.#setStatus({ status: 'up-to-date', checkedAt: Date.now() });
    this.#setStatus({ status: 'available', version: this.#found.version });
    this.#download().catch(() => {}); // the status says why
  }

  /** Calls during a download share its result. */
  #download(): Promise<void> {
    if (this.#ready) return Promise.resolve();
    this.#downloading ??= this.#fetch(this.#found!).finally(() => {
      this.#downloading = null;
    });
    return this.#downloading;
  }

  async #fetch(release: Release): Promise<void> {
    const { version } = release;
    const start = { at: Date.now(), received: -1 };
    let toldAt = 0;
    try {
      await this.#deps.client!.fetch(release, (received, total) => {
        const now = Date.now();
        if (start.received < 0) start.received = received; // an earlier attempt may have left a part
        if (now - toldAt < PROGRESS_MS && received < total) return;
        toldAt = now;
        const bytesPerSecond = Math.round(((received - start.received) * 1000) / Math.max(now - start.at, 1));
        this.#setStatus({ status: 'downloading', version, percent: (received / total) * 100, bytesPerSecond });
      });
    } catch (error) {
      const lasts = error instanceof ArchiveFailure;
      if (lasts) this.#pausedUntil = Date.now() + PAUSE_MS;
      const message = (error as Error).message || 'Download failed';
      this.#setStatus({ status: 'error', message, ...(lasts && { version }) });
      throw error;
    }
    this.#ready = version;
    this.#setStatus({ status: 'downloaded', version });
    void this.#maybeAutoInstall();
  }

  async #maybeAutoInstall(): Promise<void> {
    const { hasWindows, isBusy, restart } = this.#deps;
    const isDue = () => {
      const isAway = !this.#focused && Date.now() - this.#leftAt >= UPDATE_IDLE_MS;
      return this.#ready !== null && !this.#leaving && (isAway || !hasWindows());
    };
    if (!isDue() || (await isBusy()) || !isDue()) return; // the user may be back by now
    this.#leaving = true;
    const windows = hasWindows();
    log('[updater]', JSON.stringify({ autoInstall: true, reason: windows ? 'idle' : 'no-windows' }));
    setTimeout(() => restart({ windows }), IDLE_HANDOVER_MS);
  }

  #atQuit(): void {
    if (this.#ready) this.#deps.install(this.#ready, this.#trigger);
  }

  #isUnderWay = (): boolean => this.#leaving || !!(this.#ready ?? this.#downloading ?? this.#checking);

  #setStatus(next: UpdateStatus): void {
    const goesOn = next.status === 'downloading' && this.status.status === 'downloading';
    this.status = next;
    if (!goesOn) log('[updater]', JSON.stringify(next));
    if (next.status === 'error') {
      const { version: current, client } = this.#deps;
      const { message = '' } = next;
      console.error('[updater:error]', JSON.stringify({ current, feed: client?.address, message }));
    }
    this.#deps.tell(next);
  }
}
