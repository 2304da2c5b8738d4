/** What the project apps call on the window around them. Each member is one call; what has no answer rejects. */
import type { PageHost } from '../shared/quib-host.ts';

/** `hasWindow`: the page has its own window and may control it as a user would. */
export function offerWindowApi({ invoke, on }: PageHost, { hasWindow = false } = {}): void {
  // Pairs positional arguments with `names` by index, so the order of the names is the signature
  // the page sees: `secretSet('a', 'b')` sends the payload `{ key: 'a', value: 'b' }`. Surplus
  // arguments are dropped, and omitted ones are present as undefined.
  const call =
    (channel: string, ...names: string[]) =>
    (...given: unknown[]) =>
      invoke('quibNative:invoke', {
        channel,
        payload: Object.fromEntries(names.map((name, index) => [name, given[index]])),
      });
  // For reports whose outcome the page does not wait for: it returns undefined at once, and a
  // rejection is swallowed so that it does not surface as an unhandled one.
  const tell =
    (channel: string, ...names: string[]) =>
    (...given: unknown[]) =>
      void call(channel, ...names)(...given).catch(() => {});
  // All events arrive on one channel, so each listener filters by name. The caller gets back
  // whatever `on` returns.
  const listen = (name: string) => (callback: (...details: unknown[]) => void) =>
    on('quibNative:event', (message) => {
      // An array is spread over the callback's parameters: `[1, 2]` becomes `callback(1, 2)`. An
      // event whose single detail is itself an array must therefore be sent wrapped in another.
      const { event, data } = message as { event: string; data: unknown };
      if (event === name) callback(...(Array.isArray(data) ? data : [data]));
    });
  const invokeMenu = call('menu-action-invoke', 'id');
  // Without `hasWindow` these members are absent from the API, rather than present and rejecting.
  const ofWindow = {
    showOpenDialog: call('dialog:openDirectory'),
    revealInFolder: call('reveal-in-folder', 'path'),
    openProjectInNewWindow: call('open-project-in-new-window', 'path'),
    getAppVersion: call('get-app-version'),
    setZoomLevel: call('set-zoom-level', 'level'),
    getZoomLevel: call('get-zoom-level'),
    onZoomLevelChange: listen('zoom-level-changed'),
    minimizeWindow: call('window-minimize'),
    toggleMaximizeWindow: call('window-maximize-toggle'),
    closeWindow: call('window-close'),
    isWindowMaximized: call('window-is-maximized'),
    onWindowMaximizedChange: listen('window-maximized-changed'),
    toggleFullScreenWindow: call('window-fullscreen-toggle'),
    isWindowFullScreen: call('window-is-fullscreen'),
    onFullScreenChange: listen('window-fullscreen-changed'),
    onUpdateStatus: listen('update-status'),
    getUpdateStatus: call('get-update-status'),
    checkForUpdates: call('check-for-updates'),
    downloadUpdate: call('download-update'),
    installUpdate: call('install-update'),
  };
  // Spreading `false` adds nothing.
  const api = {
    ...(hasWindow && ofWindow),
    onMenuAction: listen('menu-action'),
    onStartupProgress: listen('startup-progress'),
    onBinariesProgress: listen('binaries-progress'),
    onProjectOpened: listen('project-opened'),
    getSidecarPort: call('get-sidecar-port'),
    captureScreenshot: call('capture-screenshot'),
    openExternal: call('open-external', 'url'),
    testFlags: call('test:flags'),
    getPlatform: call('get-platform'),
    notifySpaReady: tell('spa-ready'),
    // The id wins over the role, and an empty id still counts as one. Without an action, the id is
    // sent as undefined.
    invokeMenuAction: (action?: { id?: string; role?: string }) => invokeMenu(action?.id ?? action?.role),
    logRenderer: tell('log-renderer', 'tag', 'payload'),
    publish: Object.freeze({
      executeJs: call('publish:execute-js', 'guestId', 'code'),
      waitForSelector: call('publish:wait-for-selector', 'guestId', 'selectors', 'timeoutMs', 'valuePattern'),
      runClickSequence: call('publish:run-click-sequence', 'guestId', 'actions'),
      readCookie: call('publish:read-cookie', 'name'),
      clearSession: call('publish:clear-session'),
      secretGet: call('publish:secret-get', 'key'),
      secretSet: call('publish:secret-set', 'key', 'value'),
      secretClear: call('publish:secret-clear', 'key'),
      secretListKeys: call('publish:secret-list-keys'),
      secretClearAll: call('publish:secret-clear-all'),
    }),
    github: Object.freeze({ openLoginWindow: call('github:open-login-window', 'authorizeUrl') }),
  };
  // Neither writable nor configurable, so a second call in the same global throws. Freezing is
  // shallow, which is why `publish` and `github` are frozen on their own.
  Object.defineProperty(globalThis, 'electronAPI', { value: Object.freeze(api), enumerable: true });
}
