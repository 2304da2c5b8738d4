/** What the client asks of the window around it, by the names that it knows. */
import { join } from 'node:path';
import { appVersion } from '../../main/base/paths.ts';
import { ulog } from '../../main/base/ulog.ts';
import { openLoginWindow } from '../../main/publish/login-window.ts';
import type { ProviderPages, ViewOwner } from '../../main/publish/provider-pages.ts';
import type { Platform, Session } from '../../platform/index.ts';
import type { ViewPlace } from '../../shared/calls/apps/publish.ts';
import type { Settings } from '../../shared/settings.ts';
import type { ProjectWindow, ProjectWindows } from './project-windows.ts';
import type { PublishSecrets } from './secrets.ts';

/**
 * `sidecarPort` is a function, so the port is read anew at each call and may change after the
 * table is built. `tell` carries events the other way, from here to the client of one window.
 */
type Parts = {
  platform: Platform;
  settings: Settings;
  windows: ProjectWindows;
  providers: { pages: ProviderPages; session: Session };
  secrets: PublishSecrets;
  sidecarPort(): number;
  isTest: boolean;
  tell(one: ProjectWindow, event: string, data: unknown): void;
};
/**
 * `given` comes from the client unchecked, so a handler has to test or convert the fields it uses.
 * The result may be a plain value or a promise.
 */
export type ClientCall = (one: ProjectWindow, given: Record<string, unknown>) => unknown;

/** Menu actions that the client carries out, with its own names for them. Some have shortcuts. */
const CLIENT_ACTIONS: Record<string, string> = {
  'file.newProject': 'newProject',
  'file.newProjectTab': 'newProjectTab',
  'file.closeProject': 'closeProject',
  'view.toggleTerminal': 'toggleTerminal',
  'view.toggleSidebar': 'toggleSidebar',
  'view.quickOpen': 'quickOpen',
  'view.openInspector': 'toggleInspector',
  'view.openTaskManager': 'toggleTaskManager',
};
/** Only available in the browser, with its accounts, closed windows, and passphrase. */
const IN_BROWSER = [
  'file.newPrivateWindow',
  'file.openProfile',
  'file.reopenClosedWindow',
  'view.httpCacheSize',
  'help.sendFeedback',
  'help.checkForUpdates',
  'security.setPassphrase',
  'security.recoverPassphrase',
  'security.destroyKey',
];
/**
 * Each name serves twice, as the action's id and as the command passed to `page.edit`, so a new
 * entry must be a command that `edit` accepts.
 */
const EDITS = ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'] as const;
/**
 * The values are ids from the `actions` table in `makeClientCalls`; `view.toggleSidebar` and
 * `view.quickOpen` get there by way of CLIENT_ACTIONS. Renaming an id there means renaming it
 * here. Zooming in has three spellings because on many keyboards the plus sign is Shift with the
 * equals key, and the key may be reported either way.
 */
export const ACTION_KEYS: Record<string, string> = {
  'ctrl+n': 'file.newWindow',
  'ctrl+shift+w': 'file.closeWindow',
  'ctrl+b': 'view.toggleSidebar',
  'ctrl+p': 'view.quickOpen',
  'ctrl+0': 'view.resetZoom',
  'ctrl++': 'view.zoomIn',
  'ctrl+shift++': 'view.zoomIn',
  'ctrl+=': 'view.zoomIn',
  'ctrl+-': 'view.zoomOut',
  f11: 'view.toggleFullScreen',
};

/**
 * Builds the menu actions first, then the table of calls, whose `menu-action-invoke` looks them
 * up. No window is bound to the table: the calling window is the first argument of a handler, so
 * one table can serve several windows.
 */
export function makeClientCalls(parts: Parts): Readonly<Record<string, ClientCall>> {
  const { platform, settings, windows, providers, secrets, sidecarPort, isTest, tell } = parts;
  const { pages, session } = providers;
  // Shared by the menu's "Open Project" and the client's own folder request. The first reports the
  // choice as an event, the second returns it to the caller as it is.
  const chooseFolder = ({ window }: ProjectWindow, title: string) =>
    platform.dialogs.openFile({ title, folder: true, parent: window });
  // The three calls that would act on an update fail with this message, while `get-update-status`
  // still answers "idle", so merely asking for the status raises no error.
  const noUpdates = () => {
    throw new Error('This program comes with the browser, which updates both.');
  };

  // Ids are matched exactly, which is why some actions appear both with a `view.` prefix and under
  // a short name. The spreads at the end come later in the object, so an id repeated there would
  // replace the one written out above.
  const actions: Record<string, (one: ProjectWindow) => unknown> = {
    'file.newWindow': () => void windows.open(),
    'file.closeWindow': (one) => windows.leave(one),
    async 'file.openProject'(one) {
      const path = await chooseFolder(one, 'Open Project');
      // A dialog that yields no path sends nothing, and the client stays as it was.
      if (path) tell(one, 'project-opened', { path });
    },
    'view.toggleFullScreen': (one) => windows.toggleFullscreen(one),
    togglefullscreen: (one) => windows.toggleFullscreen(one),
    'view.zoomIn': (one) => windows.stepZoom(one, 1),
    'view.zoomOut': (one) => windows.stepZoom(one, -1),
    'view.resetZoom': (one) => windows.setZoom(one, 0),
    zoomIn: (one) => windows.stepZoom(one, 1),
    zoomOut: (one) => windows.stepZoom(one, -1),
    resetZoom: (one) => windows.setZoom(one, 0),
    minimize: ({ window }) => window.minimize(),
    // Despite its id, this one changes the size of the window; the zoom level belongs to `zoomIn`,
    // `zoomOut` and `resetZoom`.
    zoom: (one) => windows.toggleMaximized(one),
    // A window may have no page, in which case this action, like `toggleDevTools` and the edits,
    // does nothing and raises no error.
    reload: ({ page }) => page?.reload(),
    toggleDevTools: ({ page }) => page?.openDevTools(),
    ...Object.fromEntries(EDITS.map((edit) => [edit, ({ page }: ProjectWindow) => page?.edit(edit)])),
    ...Object.fromEntries(
      IN_BROWSER.map((id) => [
        id,
        () => {
          // Listing these ids with a throwing action gives the user a reason; left out, they would
          // end in "There is no menu action".
          throw new Error('This works only in a window of the browser.');
        },
      ]),
    ),
    ...Object.fromEntries(
      Object.entries(CLIENT_ACTIONS).map(([id, action]) => [
        id,
        (one: ProjectWindow) => tell(one, 'menu-action', action),
      ]),
    ),
  };

  // Handlers differ in how they report trouble. `reveal-in-folder` returns an empty string on
  // success and a message otherwise, `open-external` swallows the failure, and the update calls
  // throw. In `publish:view-change` a missing `url` must stay undefined, since `String(undefined)`
  // would yield the text "undefined" as an address. A missing or unreadable `timeoutMs` becomes 0.
  return {
    'get-sidecar-port': sidecarPort,
    'dialog:openDirectory': (one) => chooseFolder(one, 'Select Folder'),
    'capture-screenshot': async ({ page }) =>
      page ? Buffer.from(await (await page.capture({ format: 'png' })).toPng()).toString('base64') : null,
    'open-external': (_one, { url }) => platform.system.openExternal(String(url)).catch(() => {}), // only the web's
    'test:flags': () => ({ autoPublish: isTest }),
    'reveal-in-folder': (_one, { path }) =>
      typeof path === 'string' && path
        ? platform.system.revealInFolder(path).then(
            () => '',
            ({ message }: Error) => message,
          )
        : 'invalid path',
    'open-project-in-new-window'(_one, { path }) {
      // A missing, empty or non-text path leads to a warning in the log, not to an error for the
      // caller.
      if (typeof path === 'string' && path) windows.open({ initialUrlParams: { openProject: path } });
      else console.warn('[project] a window was wanted for no project');
    },
    'get-app-version': appVersion,
    'get-platform': () => process.platform,
    'set-zoom-level': (one, { level }) => windows.setZoom(one, level),
    'get-zoom-level': ({ zoom }) => zoom,
    'spa-ready': ({ page }) => page && windows.signalSpaReady(page),
    async 'menu-action-invoke'(one, { id }) {
      // `hasOwn` keeps inherited names out: the id "toString" would otherwise find a function of
      // every object and run it.
      const action = Object.hasOwn(actions, String(id)) ? actions[String(id)] : undefined;
      if (!action) throw new Error(`There is no menu action "${id}"`);
      // Awaiting makes a failure inside an asynchronous action, such as the folder dialog, reject
      // this call too.
      await action(one);
    },
    'window-minimize': ({ window }) => window.minimize(),
    'window-maximize-toggle': (one) => windows.toggleMaximized(one),
    'window-close': ({ window }) => window.close(),
    'window-is-maximized': ({ window }) => window.maximized,
    'window-fullscreen-toggle': (one) => windows.toggleFullscreen(one),
    'window-is-fullscreen': ({ window }) => window.fullscreen,
    'get-update-status': () => ({ status: 'idle' }),
    'check-for-updates': noUpdates,
    'download-update': noUpdates,
    'install-update': noUpdates,
    'log-renderer': ({ window }, { tag, payload }) =>
      ulog(
        'renderer',
        `win${window.id} ${tag} ${typeof payload === 'string' ? payload : JSON.stringify(payload)}`.slice(0, 4000),
      ),

    'publish:view-open': (one, { url, place }) =>
      one.page &&
      pages.open(ownerOf(one), { url: String(url), place: place as ViewPlace }, (news) =>
        tell(one, 'publish:view', news),
      ),
    'publish:view-change': (one, { id, url, place }) =>
      one.page &&
      pages.change(ownerOf(one), {
        id: Number(id),
        url: url === undefined ? undefined : String(url),
        place: place as ViewPlace | undefined,
      }),
    'publish:view-close': (one, { id }) => one.page && pages.close(ownerOf(one), Number(id)),
    'publish:execute-js': (one, { guestId, code }) => pages.executeJs(ownerOf(one), guestId, code),
    'publish:run-click-sequence': (one, { guestId, actions: steps }) =>
      pages.runClickSequence(ownerOf(one), guestId, steps),
    'publish:wait-for-selector': (one, { guestId, selectors, timeoutMs, valuePattern }) =>
      pages.waitForSelector(ownerOf(one), guestId, { selectors, timeoutMs: Number(timeoutMs) || 0, valuePattern }),
    'publish:read-cookie': (one, { name }) => pages.readCookie(ownerOf(one), name),
    'publish:clear-session': () => pages.clearSession(),
    'publish:secret-get': (_one, { key }) => secrets.get(String(key)),
    'publish:secret-set': (_one, { key, value }) => secrets.set(String(key), String(value)),
    'publish:secret-clear': (_one, { key }) => secrets.clear(String(key)),
    'publish:secret-list-keys': () => secrets.keys(),
    'publish:secret-clear-all': () => secrets.clearAll(),
    'github:open-login-window': ({ window }, { authorizeUrl }) =>
      openLoginWindow({ platform, settings }, session, authorizeUrl, window),
  };
}

/** Only the client can show provider pages on top of its own. */
const ownerOf = ({ page }: ProjectWindow): ViewOwner => ({ page: page!, origin: '' });

/**
 * Gives the path only; nothing is created or read here.
 */
export const secretsFile = (folder: string): string => join(folder, 'publish-secrets.enc');
