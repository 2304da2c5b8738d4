/**
 * Reports the performance of the program and of the user's own web apps to the service and to the apps' own sites. Nothing here waits
 * for an answer, and other pages are never measured.
 */
import type { Contents } from '../../platform/index.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { scrubAddresses } from '../base/ulog.ts';
import { lastSnapshot, type PageSnapshot, slowSnapshot } from '../inspect/index.ts';
import { type Capability, perShell, type Shell } from '../shell/index.ts';
import { OwnLoad } from './own-load.ts';
import { note, postSnapshot } from './snapshot.ts';

const POLL_INTERVAL_MS = 5000;
const SELF_SNAPSHOT_INTERVAL_MS = 30_000;

const BUSY_TASK = 0.25;

type TaskLoad = { origin: string; cpuPressure: number; heapUsedMb?: number; heapTotalMb?: number };

const ownLoad = perShell(() => new OwnLoad(SELF_SNAPSHOT_INTERVAL_MS));

export const performance: Capability = {
  name: 'performance',
  start(shell) {
    const own = ownLoad.of(shell);
    const timers = [
      setInterval(() => askPages(shell), POLL_INTERVAL_MS),
      setInterval(() => tellOfUs(shell, 'self-snapshot'), SELF_SNAPSHOT_INTERVAL_MS),
    ];
    for (const timer of timers) timer.unref();
    note('info', 'orchestrator installed');
    return () => {
      for (const timer of timers) clearInterval(timer);
      own.end();
    };
  },
  guestAttached({ shell, isPrivate }, guest) {
    if (!isPrivate) watchForHangs(shell, guest);
  },
};

/** Sends the final reports on quit, while the pages still exist. */
export function tellLast(shell: Shell): void {
  for (const page of ownApps(shell)) tellOfPage(shell, page, lastSnapshot(page));
  tellOfUs(shell, 'app-quit');
}

/** Reports a web app's background task that keeps the processor busy. */
export function tellOfTask(shell: Shell, { origin, ...figures }: TaskLoad): void {
  if (figures.cpuPressure < BUSY_TASK) return;
  const to = /^https?:/.test(origin) ? origin : shell.settings.serviceOrigin;
  const snapshot = { trigger: 'cpu-pressure', source: 'vantle-task', ...figures };
  void postSnapshot(shell, shell.platform.sessions.default, snapshot, to);
}

/** Skips hidden pages, where nobody notices a hang. They report what caused it once visible again. */
function askPages(shell: Shell): void {
  for (const page of ownApps(shell)) if (page.shown && !page.loading) tellOfPage(shell, page, slowSnapshot(page));
}

const ownApps = ({ platform, settings }: Shell): Contents[] =>
  platform.sessions.default.contents().filter(({ kind, url }) => kind === 'guest' && isTrustedOrigin(url, settings));

function tellOfPage(shell: Shell, page: Contents, asked: Promise<PageSnapshot | null>): void {
  const tell = (snapshot: PageSnapshot | null) => {
    if (!snapshot) return;
    const { startup, ...figures } = snapshot;
    const started = { startupMs: startup.totalMs, startupLongTasks: startup.longTaskCount };
    void postSnapshot(shell, page.session, { ...figures, ...started }, new URL(figures.url).origin);
  };
  asked.then(tell, () => {}); // the page navigated away and can't answer
}

function tellOfUs(shell: Shell, trigger: string): void {
  const { platform, settings, version } = shell;
  const snapshot = { trigger, source: 'electron-main', ...ownLoad.of(shell).read(), version };
  void postSnapshot(shell, platform.sessions.default, snapshot, settings.serviceOrigin);
}

/** Reports a hanging page, once per hang. */
function watchForHangs(shell: Shell, guest: Contents): void {
  let isReported = false;
  const report = (trigger: string) => {
    if (isReported) return;
    const url = scrubAddresses(guest.url);
    const isOurs = isTrustedOrigin(url, shell.settings);
    note('warn', `${trigger} ${url}${isOurs ? '' : ' (unattributable origin — not reported)'}`);
    isReported = isOurs;
    if (isOurs)
      void postSnapshot(shell, guest.session, { trigger, source: 'vantle-webview', url }, new URL(url).origin);
  };
  guest.on('unresponsive', () => report('renderer-unresponsive'));
  guest.on('gone', () => report('renderer-gone'));
  guest.on('responsive', () => {
    isReported = false;
  });
}
