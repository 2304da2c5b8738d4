/** What launch routing, web apps, extensions and the menu can ask of one shell window. */
import type { Window } from '../../platform/index.ts';
import type { BrowserController, ShellWindowContext } from './context.ts';
import { loadMediaPrefs } from '../configuration/preferences.ts';
import { isInstallable, readWebManifest } from '../sites/web-manifest.ts';

export function createBrowserController(context: ShellWindowContext): BrowserController {
  const { shell, win, isPrivate, send } = context;
  const { state } = shell;
  return {
    ownsDock: !isPrivate,
    focus: () => bringToFront(win, shell.env),
    openApp: (url, { appId, title, icon }) => send('vantle:open-app', { url, appId, title, icon }),
    openTab(url) {
      send('vantle:new-tab', { url, background: false });
      // The 0 is the same for each call, so a caller can't use it to identify the new tab; the
      // chrome page creates that on its own.
      return 0;
    },
    openExternalTab(url) {
      send('vantle:external-open', { url });
      return 0;
    },
    closeTabByWebContents(guest) {
      // Goes straight to the page, not through `send`, which would hold it back until the page
      // says "ready". That is why `destroyed` is checked here.
      if (!win.destroyed) win.contents.send('vantle:close-tab-by-wc', { wcId: guest.id });
    },
    async installPwa(guest) {
      const manifest = await readWebManifest(guest);
      if (!manifest || !isInstallable(manifest)) return;
      const { startUrl: url, name: title, icon } = manifest;
      send('vantle:open-app', { url, appId: new URL(url).host, title, icon });
    },
    // This state belongs to all windows: each report replaces the previous one whole, and a
    // missing one counts as nothing in use.
    setMediaState: (_guest, inUse) => void (state.mediaInUse = inUse ?? {}),
    setMediaDevices: (devices) => void (state.mediaDevices = Array.isArray(devices) ? devices : []),
    getMediaPrefs: () => loadMediaPrefs(shell.userData),
    async showFeedback() {
      const shot = await shell.captureShellWithChildren(win).catch(() => null);
      // The window may have closed during the capture. A failed capture still opens the dialog,
      // and clears an earlier picture.
      if (win.destroyed) return;
      context.feedbackShot = shot ?? undefined;
      win.contents.send('vantle:state', { ui: { dialog: 'feedback', threatFeedback: null } });
    },
    syncPermission() {}, // grants stay on this device
  };
}

export function bringToFront(window: Window, env: Readonly<Record<string, string | undefined>>): void {
  if (window.minimized) window.restore();
  if (env.QUIB_BACKGROUND_LAUNCH !== '1') window.focus();
}
