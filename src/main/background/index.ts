/** Living on without a window. */
import { join } from 'node:path';
import { appRoot, launcher } from '../base/paths.ts';
import type { Capability } from '../shell/index.ts';
import { initBackgroundRuntime, realAutostartDeps } from './background.ts';

export { isBackgroundActive, setBackgroundEnabled } from './background.ts';

export const background: Capability = {
  name: 'background mode',
  start: ({ platform }, program) =>
    initBackgroundRuntime({
      openUI: program.open,
      quit: program.quit,
      trayIcon: join(appRoot(), 'dist/chrome/icon.png'),
      platform,
      autostart: realAutostartDeps(platform, launcher()),
    }),
};
