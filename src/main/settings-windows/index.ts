/** Small windows for settings of the whole program. They don't block any window of the browser. */
import type { Capability } from '../shell/index.ts';
import { showHttpCacheSettings } from './http-cache.ts';

export { type BackgroundTasksDeps, showBackgroundTasks } from './background-tasks.ts';
export { showHttpCacheSettings } from './http-cache.ts';
export { type RemoteDesktopsDeps, showRemoteDesktopsSettings } from './remote-desktops.ts';

export const settingsWindows: Capability = {
  name: 'settings windows',
  commands: {
    'http-cache-settings': async ({ shell }) => {
      await showHttpCacheSettings(shell);
      return { ok: true };
    },
  },
};
