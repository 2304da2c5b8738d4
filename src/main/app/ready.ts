/** What happens once the engine is there, in its order: the capabilities, then the first window. */
import type { InstanceLock } from '../../platform/desktop/single-instance.ts';
import type { PermissionName, Platform } from '../../platform/index.ts';
import type { Settings } from '../../shared/settings.ts';
import { readAuthToken } from '../accounts/index.ts';
import { isBackgroundActive } from '../background/index.ts';
import { downloadsEnd } from '../downloads/index.ts';
import { bringIntoSight, createShell, currentDisplays, type Program, startCapabilities } from '../shell/index.ts';
import { tellLast } from '../performance/index.ts';
import { mayEndUnseen, mayQuit, savePages } from '../windows/index.ts';
import { forgetTyping } from '../writing/index.ts';
import { capabilities } from './capabilities.ts';
import { removeLeftovers } from '../base/files.ts';
import { lastWords } from '../base/last-words.ts';
import { RESTART, RESTART_HIDDEN } from '../base/paths.ts';
import { installIntentDeps, resolveInstallIntent } from './install-intent.ts';
import { Launch } from './launch.ts';
import { parseOpenTargets } from './launch-targets.ts';
import { serveLocalFiles } from './local-files.ts';
import type { Quit } from './quit.ts';
import { connectTelemetry, flushErrorTelemetry } from '../base/telemetry.ts';
import { log, scrubAddresses } from '../base/ulog.ts';

export type Ready = {
  platform: Platform;
  settings: Settings;
  userData: string;
  env: Record<string, string | undefined>;
  args: string[];
  lock: InstanceLock;
  quit: Quit;
  version: string;
  packaged: boolean;
  /** Started with the user's session, without opening a window. */
  background: boolean;
  forgetPerson: Program['forgetPerson'];
};

/** Until a window's own rules apply, the default session gets these permissions without a prompt, and no others. */
const ALLOWED_WEB_PERMISSIONS = new Set<PermissionName>([
  'media',
  'mediaKeySystem',
  'fullscreen',
  'pointerLock',
  'clipboard-read',
  'clipboard-sanitized-write',
  'display-capture',
]);

export async function ready(given: Ready): Promise<void> {
  const { platform, settings, userData, env, args, lock, quit, version, packaged, background } = given;
  const session = platform.sessions.default;
  session.onPermissionRequest(({ permission }) => ALLOWED_WEB_PERMISSIONS.has(permission));
  session.onPermissionCheck((permission) => (ALLOWED_WEB_PERMISSIONS.has(permission) ? 'allow' : 'ask'));
  connectTelemetry({
    serviceOrigin: settings.serviceOrigin,
    readToken: () => readAuthToken(session.cookies, settings),
  });

  const argv = ['quib-vantle', ...args];
  const shell = createShell({ platform, settings, userData, version, development: !packaged, env, argv, capabilities });
  const launch = new Launch({ platform, settings, shell, env, argv, packaged, giveUp: () => quit.request() });
  const files = serveLocalFiles(platform);
  const open = ([target, ...more]: string[]) => {
    if ([target, ...more].some((url) => url?.startsWith('file:'))) files.prepare();
    if (target) launch.openUrlInVantle(target, more);
    else void launch.launchQuibVantle();
  };

  quit.onSaveWindows(() => {
    platform.leave();
    shell.beforeQuit(); // a signal often reaches the engine too, which then closes its windows one by one
    tellLast(shell);
    return Promise.all(shell.windows.all().map((window) => savePages(shell, window)));
  });
  quit.onBeforeQuit(() => {
    shell.beforeQuit(); // runs first because it saves the window positions
    for (const window of platform.windows.all()) window.close();
    void flushErrorTelemetry();
  });
  quit.onWillQuit(() => shell.beforeQuit()); // a signal does not ask windows to close, and they count as open too
  platform.windows.on('all-closed', async () => {
    if (!quit.quitting && !(await mayEndUnseen(shell, () => launch.launchQuibVantle()))) return;
    // Finish the downloads in progress. A launch in the meantime opens a window again.
    if (!quit.quitting) await downloadsEnd(shell);
    if (!isBackgroundActive(shell) && platform.windows.all().length === 0) quit.request();
  });
  platform.engine.on('died', ({ reason }) => {
    if (!quit.quitting) console.warn(`[engine] exited unexpectedly (${reason}), restarting it`);
  });
  platform.engine.on('lost', ({ reason }) => {
    void lastWords(reason).then(() => quit.exitNow(1));
  });
  lock.onLaunch(async ({ args: later, cwd }) => {
    console.log(`[launch] second-instance argv=${scrubAddresses(JSON.stringify(later))}`);
    const asked = later.map((entry) => entry.replace(/^--url=/, '')); // the switch itself only counts for its own process
    const urls = parseOpenTargets(['quib-vantle', ...asked], cwd);
    if (urls.length > 0) await platform.windows.untilPause(); // the rest of a sentence would go to the new page
    open(urls);
  });
  platform.displays.on('changed', () => {
    if (env.QUIB_BACKGROUND_LAUNCH === '1') return; // these windows are hidden on purpose
    for (const window of platform.windows.all()) bringIntoSight(window, currentDisplays(platform.displays));
  });
  platform.system.openHere = (url) => launch.openUrlInVantle(url);
  log('app ready, creating window...');

  const ends = await startCapabilities(shell, {
    open: () => void launch.launchQuibVantle(),
    quit: () =>
      void mayQuit(shell).then((may) => {
        if (!may) return;
        forgetTyping(shell);
        quit.request();
      }),
    restart({ windows }) {
      forgetTyping(shell);
      quit.requestWith(windows ? RESTART : RESTART_HIDDEN);
    },
    forgetPerson: given.forgetPerson,
  });
  quit.onWillQuit(() => ends.dispose());
  void removeLeftovers(userData, { except: ['engine'] });

  const targets = parseOpenTargets(argv);
  if (background) console.log('[launch] cold --background start → headless (no window, by design)');
  else {
    console.log('[launch] cold start (not --background) → opening shell');
    open(targets);
    if (targets.length === 0) void openInstallIntent(launch, settings);
    log('launching Quib Vantle (login-gated browser)');
  }
}

async function openInstallIntent(launch: Launch, settings: Settings): Promise<void> {
  const url = await resolveInstallIntent(installIntentDeps(settings)).catch(() => null);
  if (url) await launch.launchQuibVantle(url);
}
