/** Updates of the browser itself, for installed copies. docs/updates.md describes every step. */
import { join } from 'node:path';
import type { UpdateStatus } from '../../shared/records.ts';
import { homePath, installedIn } from '../base/paths.ts';
import { captureUpdateOutcome } from '../base/telemetry.ts';
import { log } from '../base/ulog.ts';
import { isProgramRunning } from '../daemon/index.ts';
import { isDownloading } from '../downloads/index.ts';
import { isToolCalled } from '../mcp/index.ts';
import { type Capability, perShell, type Program, type Shell, tell } from '../shell/index.ts';
import { isTaskRunning } from '../tasks/index.ts';
import { isTerminalOpen } from '../terminals/index.ts';
import { holdsWork, mayQuit } from '../windows/index.ts';
import { defaultHealPaths, defaultHealProbe, healIO, healWedgedUpdater } from './heal.ts';
import { Installation } from './installation.ts';
import { classifyUpdateOutcome, readPreQuitLogTail, takeSentinel, writeUpdateSentinel } from './outcome.ts';
import { ReleaseFeed } from './releases.ts';
import { Updater } from './updater.ts';
import { compareVersions } from './version.ts';

/** A program that has run for this long has proved that it works. */
const JUDGE_AFTER_MS = 4000;

/** Resolves once a window shows its frame. */
const frames = perShell(() => Promise.withResolvers<void>());

const updaters = perShell<Updater | null>(() => null);
const statusOf = (shell: Shell): UpdateStatus | null => updaters.of(shell)?.status ?? null;

export const updates: Capability = {
  name: 'updates',
  start(shell, program) {
    const home = installedIn();
    const installation = home ? new Installation(home) : null;
    const updater = createUpdater(shell, program, installation);
    updaters.set(shell, updater);
    healInstaller(shell, false);
    const judging = setTimeout(() => void judgeLastUpdate(shell, updater, installation), JUDGE_AFTER_MS);
    const stop = updater.start();
    return () => {
      clearTimeout(judging);
      stop();
    };
  },
  commands: {
    'check-for-updates'({ shell }) {
      void updaters.of(shell)?.manualCheck();
      return { ok: true };
    },
  },
  routes: {
    'get-update-status': ({ shell }) => statusOf(shell),
    'install-update': {
      question({ shell }) {
        if (!updaters.of(shell)?.canInstall) return { answer: statusOf(shell) };
        const { status, version } = statusOf(shell) ?? {};
        return status === 'downloaded' ? null : version ? { names: `Version ${version}` } : {};
      },
      async confirmed({ shell }) {
        await updaters.of(shell)?.installNow();
        return statusOf(shell);
      },
    },
  },
  pageReady: ({ shell }) => frames.of(shell).resolve(),
  focusChanged: ({ shell }) => updaters.of(shell)?.focusChanged(shell.platform.windows.focused() !== null),
};

function createUpdater(shell: Shell, program: Program, installation: Installation | null): Updater {
  const { platform, settings, version, userData, windows } = shell;
  const { updateFeed: feed, updatePublicKey: key } = settings;
  return new Updater({
    version,
    client:
      installation && URL.parse(feed)?.protocol === 'https:' && key
        ? new ReleaseFeed(feed, key, installation, version)
        : null,
    installed: installation !== null,
    failedVersion: installation?.named('failed') ?? null,
    tell(status) {
      for (const window of windows.all()) void tell(window, 'update-status', status);
    },
    hasWindows: () => platform.windows.all().length > 0,
    async isBusy() {
      const pages = platform.contents.all();
      const works = [isDownloading, hasPrivateWindow, isTerminalOpen, isProgramRunning, isTaskRunning, isToolCalled];
      if (works.some((does) => does(shell))) return true;
      if (pages.some(({ audible }) => audible)) return true;
      const held = await Promise.all(pages.filter(({ touched }) => touched).map(holdsWork));
      return held.includes(true);
    },
    mayRestart: async () => (await mayLoseRest(shell)) && mayQuit(shell),
    notify(title, body) {
      if (!platform.notifications.supported) return;
      platform.notifications
        .show({ title, body })
        .catch((error: Error) => console.warn('[updater] install notification failed (non-fatal):', error.message));
    },
    messageBox: (box) => platform.dialogs.messageBox(box),
    restart: program.restart,
    install(next, trigger) {
      // Another browser running from the same folder may have installed a newer version.
      if (compareVersions(next, installation!.named('current') ?? '') <= 0) return;
      writeUpdateSentinel(userData, { fromVersion: version, targetVersion: next, trigger });
      installation!.use(next);
    },
  });
}

const hasPrivateWindow = ({ windows }: Shell): boolean =>
  windows.all().some((window) => windows.identityOf(window)?.kind === 'private');

/** Asks the user if a restart would lose something, since they would expect everything to come back. */
async function mayLoseRest(shell: Shell): Promise<boolean> {
  const lost = [
    ...(hasPrivateWindow(shell) ? ['Private windows will close and can’t be restored.'] : []),
    ...(isDownloading(shell) ? ['Downloads that are still running will stop.'] : []),
    ...(isTaskRunning(shell) ? ['Background tasks of web apps will stop.'] : []),
    ...(isTerminalOpen(shell) ? ['Terminals will close, and what runs in them will stop.'] : []),
  ];
  if (lost.length === 0) return true;
  const answer = await shell.platform.dialogs.messageBox({
    type: 'warning',
    message: 'Restart now?',
    detail: lost.join('\n'),
    buttons: ['Cancel', 'Restart'],
    defaultId: 0,
    cancelId: 0,
  });
  return answer === 1;
}

async function judgeLastUpdate(shell: Shell, updater: Updater, installation: Installation | null): Promise<void> {
  // A version whose windows stay empty doesn't work. The launcher ends it, and the previous one reads the note.
  if (shell.windows.all().length > 0) await frames.of(shell).promise;
  const { version, userData, argv } = shell;
  const sentinel = takeSentinel(userData);
  if (sentinel) {
    const { fromVersion, targetVersion, trigger, at } = sentinel;
    const outcome = classifyUpdateOutcome(sentinel, version, Date.now());
    log(
      '[updater]',
      JSON.stringify({ reconcile: outcome.kind, from: fromVersion, target: targetVersion, current: version, trigger }),
    );
    if (outcome.kind !== 'success') {
      void captureUpdateOutcome({
        outcome: outcome.kind,
        reason: outcome.reason,
        fromVersion,
        targetVersion,
        currentVersion: version,
        trigger,
        elapsedMs: at > 0 ? Date.now() - at : 0,
        argv,
        logTail: readPreQuitLogTail(sentinel),
      });
      healInstaller(shell, true);
    }
    if (outcome.kind === 'failed') updater.tellFailed(targetVersion);
  }
  await installation?.settle(version).catch((error) => console.warn('[updater] old versions were not removed:', error));
}

function healInstaller({ version, argv }: Shell, reconcileFailed: boolean): void {
  const home = homePath();
  void healWedgedUpdater({
    probe: defaultHealProbe(installedIn() !== null),
    io: healIO,
    paths: defaultHealPaths(home, process.env.LOCALAPPDATA || process.env.APPDATA || join(home, 'AppData/Roaming')),
    reconcileFailed,
    log,
    onHealed: ({ platform, steps }) =>
      void captureUpdateOutcome({
        outcome: 'wedge-healed',
        reason: `cleared ${platform}: ${steps.map(({ kind }) => kind).join(',')}`,
        fromVersion: version,
        targetVersion: version,
        currentVersion: version,
        trigger: 'self-heal',
        elapsedMs: 0,
        argv,
        logTail: '',
      }),
  });
}
