/** Living on without a window. */
import { join } from 'node:path';
import { appRoot, launcher } from '../base/paths.ts';
import { ulog } from '../base/ulog.ts';
import { showHttpCacheSettings } from '../settings-windows/index.ts';
import { type Capability, perShell, type Shell } from '../shell/index.ts';
import { BackgroundMode, realAutostartDeps } from './background.ts';

const mode = perShell<BackgroundMode | null>(() => null);

export const background: Capability = {
  name: 'background mode',
  start(shell, program) {
    const { platform } = shell;
    const options = {
      openUI: program.open,
      quit: program.quit,
      openHttpCacheSettings: () =>
        void showHttpCacheSettings(shell).catch((error) =>
          ulog('background', 'the settings did not open', { error: String(error) }, 'warn'),
        ),
      trayIcon: join(appRoot(), 'dist/chrome/icon.png'),
      platform,
      autostart: realAutostartDeps(platform, launcher()),
    };
    mode.set(shell, new BackgroundMode(options));
  },
};

export const isBackgroundActive = (shell: Shell): boolean => mode.of(shell)?.active === true;

export function setBackgroundEnabled(shell: Shell, enabled: boolean): void {
  const known = mode.of(shell);
  if (!known) throw new Error('Background mode is not ready yet.');
  known.setEnabled(enabled);
}
