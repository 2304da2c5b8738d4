/** Running without a window. */
import { join } from 'node:path';
import { appRoot, launcher } from '../base/paths.ts';
import { BACKGROUND_FLAG } from '../base/switches.ts';
import { ulog } from '../base/ulog.ts';
import { showHttpCacheSettings } from '../settings-windows/index.ts';
import { type Capability, perShell, type Shell } from '../shell/index.ts';
import { BackgroundMode, realAutostartDeps } from './background.ts';

/** After a desktop login, the panel may start later than this program. */
const PANEL_MS = 60_000;

const mode = perShell<BackgroundMode | null>(() => null);

/** Windows that the tray menu opens. Their capabilities register them here at startup. */
export const trayWindows = perShell(() => ({
  remoteDesktops: async () => {},
  backgroundTasks: async () => {},
}));

export const background: Capability = {
  name: 'background mode',
  start(shell, program) {
    const { platform } = shell;
    const opener = (open: () => Promise<void>) => () =>
      void open().catch((error) =>
        ulog('background', 'could not open a window from the tray', { error: String(error) }, 'warn'),
      );
    const options = {
      openUI: program.open,
      quit: program.quit,
      openRemoteDesktops: opener(() => trayWindows.of(shell).remoteDesktops()),
      openBackgroundTasks: opener(() => trayWindows.of(shell).backgroundTasks()),
      openHttpCacheSettings: opener(() => showHttpCacheSettings(shell)),
      trayIcon: join(appRoot(), 'dist/chrome/icon.png'),
      platform,
      autostart: realAutostartDeps(platform, launcher()),
    };
    mode.set(shell, new BackgroundMode(options));
    if (!shell.argv.includes(BACKGROUND_FLAG)) return;
    const timer = setTimeout(() => {
      if (isBackgroundActive(shell) || platform.windows.all().length > 0) return;
      ulog('background', 'quitting, because no tray can show that the browser is running');
      program.quit();
    }, PANEL_MS).unref();
    return () => clearTimeout(timer);
  },
};

export const isBackgroundActive = (shell: Shell): boolean => mode.of(shell)?.active === true;

/** Lets the browser keep running without a window from now on. */
export const activateBackground = (shell: Shell): void => modeOf(shell).activate();

/** Features that need the browser to start with the user's session. Each registers at every start. */
const reasons = perShell(() => new Set<'workers' | 'pushes'>());

/** Keeps the browser running without a window and starts it with the user's session, for as long as any feature needs that. */
export function setBackgroundEnabled(shell: Shell, enabled: boolean, whose: 'workers' | 'pushes'): void {
  const all = reasons.of(shell);
  if (enabled) all.add(whose);
  else if (!all.delete(whose) || all.size > 0) return;
  modeOf(shell).setEnabled(enabled);
}

/**
 * Keeps the browser running without a window, as in the last run. Does not restore the autostart entry, which the user may have removed.
 */
export function keepBackground(shell: Shell, whose: 'workers' | 'pushes'): void {
  reasons.of(shell).add(whose);
  activateBackground(shell);
}

function modeOf(shell: Shell): BackgroundMode {
  const known = mode.of(shell);
  if (!known) throw new Error('Background mode is not ready yet.');
  return known;
}
