/*
 * Lists commands for tools, services and devices as plain records, which pair a name and a label
 * with what the command does and where the palette and menus offer it. Depending on the command,
 * running it dispatches a change to `ui`, writes the config, starts another command by its name or
 * sends a message to the desktop host. Opening the feedback form waits for the host before it
 * touches the state, and a flag shared by all calls keeps two captures from overlapping.
 */
import { host } from '#host';
import {
  AppWindow,
  Bell,
  Camera,
  Eraser,
  HardDrive,
  Import,
  KeyRound,
  Layers2,
  ListTodo,
  MessageCircle,
  MonitorSmartphone,
  MessageSquare,
  Mic,
  Puzzle,
  RefreshCw,
  Shield,
  ShieldCheck,
  Volume2,
  Wrench,
} from 'lucide-react';
import { isChatOpen, openChat } from '../state/chat.ts';
import { changeConfig } from '../state/config-writes.ts';
import { reviewImport } from '../state/import-review.ts';
import { popupOf } from '../state/refs.ts';
import type { ChromeState } from '../state/types.ts';
import { later } from '../ui/later.tsx';
import { SEPARATOR } from '../state/menu-items.ts';
import {
  activeTab,
  type Command,
  type CommandContext,
  type MenuView,
  notInPrivateWindows,
  onlyInOrdinaryWindows,
  showInMenu,
} from '../state/command.ts';
import { shareChat } from './view.tsx';

/**
 * The dynamic import keeps the panes out of this module's static imports. All three constants name
 * the same module, which is evaluated only once.
 */
const PasskeyPane = later(async () => (await import('./panes.tsx')).PasskeyPane);
const McpPane = later(async () => (await import('./panes.tsx')).McpPane);
const ToolsPane = later(async () => (await import('./panes.tsx')).ToolsPane);

/**
 * The keys are the kinds sent to the host, the values are only the labels of the menu rows. The
 * rows follow the order written here.
 */
const SAMPLE_TOASTS: Record<string, string> = {
  update: 'Restart to update',
  'update-progress': 'Downloading update',
  download: 'Download in progress',
  'download-done': 'Download complete',
  push: 'Web push',
  info: 'Info message',
};

/**
 * Names are used as references, so renaming a command means finding its callers too: the device
 * rows run 'open-media', and `showInMenu` is given the record's own name.
 */
export const toolCommands: Command[] = [
  {
    name: 'import-bookmarks',
    label: 'Import browser data…',
    icon: Import,
    palette: {
      group: 'Tools',
      keywords: 'migrate chrome chromium history netscape html json bookmarks favorites saved pages tab groups',
    },
    menu: { in: 'services', at: 40 },
    unless: onlyInOrdinaryWindows,
    run: ({ dispatch }, sourceId) => reviewImport(dispatch, sourceId),
  },
  {
    name: 'toggle-protection',
    label: 'Protection status',
    icon: Shield,
    palette: { group: 'Tools', keywords: 'security phishing malware safe browsing reputation' },
    menu: { in: 'tools', at: 90, label: 'Protection' },
    // Closes the menu in the same dispatch. The value alternates between true and null, not true
    // and false: anything falsy becomes true, and true becomes null.
    run: ({ state, dispatch }) => dispatch({ ui: { quibMenu: false, protection: state.ui.protection ? null : true } }),
  },
  {
    name: 'toggle-chat',
    label: 'Quib Chat',
    icon: MessageCircle,
    palette: { group: 'Tools', keywords: 'message conversation discuss' },
    // Setting the panel to null closes the chat. `openChat` gets `getState` as well as `dispatch`,
    // so it isn't tied to the state as it was at the click.
    run: ({ state, dispatch, getState }) =>
      isChatOpen(state) ? dispatch({ ui: { panel: null } }) : openChat({ dispatch, getState }),
  },
  shareChat,
  {
    name: 'open-feedback',
    label: 'Send Feedback',
    icon: MessageSquare,
    palette: { group: 'Tools', keywords: 'bug report feature idea help support problem' },
    menu: { in: 'page', at: 100, label: 'Send feedback…' },
    run: openFeedback,
  },
  {
    name: 'open-media',
    label: 'Camera & Microphone',
    palette: { group: 'Tools', keywords: 'camera mic microphone speaker device webcam' },
    // This command has no menu entry of its own. The three device rows below lead here by name.
    run: ({ dispatch }) => dispatch({ ui: { dialog: 'media' } }),
  },
  ...[Camera, Mic, Volume2].map(
    (icon, index): Command => ({
      name: `media-${index}`,
      label: ['Camera', 'Microphone', 'Speaker'][index]!,
      icon,
      menu: { in: 'devices', at: index, row: () => ({ value: 'Devices' }) },
      // This `run` comes from the context and starts another command, so all three rows open the
      // same dialog. Icon, label and position share one index: `Mic` at 1 becomes 'media-1' with
      // the label 'Microphone', so the two arrays must stay in the same order.
      run: ({ run }) => run('open-media'),
    }),
  ),
  {
    name: 'adblock',
    label: 'Block ads',
    icon: Shield,
    menu: { in: 'adblock', at: 0, row: adblockRow },
    // Writes the opposite of the stored setting. The check mark in `adblockRow` reads the same
    // setting, so there is no second flag to keep in step.
    run: ({ state: { config }, dispatch }) => changeConfig(dispatch, { adblock: !config.adblock }),
  },
  {
    name: 'site-perms',
    label: 'Site permissions…',
    icon: ShieldCheck,
    palette: {
      group: 'Tools',
      keywords: 'privacy settings location camera microphone notifications popup pop-up blocker',
    },
    // A page without a host has no permissions to show. That covers a missing or unparsable
    // address as well as one like about:blank, whose host is an empty string.
    isIdle: (state) => !siteHost(state),
    run: ({ dispatch }) => dispatch({ ui: { sitePerms: true } }),
  },
  {
    name: 'clear-data',
    label: 'Clear site data…',
    icon: Eraser,
    palette: { group: 'Tools', keywords: 'delete cookies cache storage browsing privacy' },
    isIdle: (state) => !siteHost(state),
    run: ({ state, dispatch }) => {
      // Looks up the site again because the dialog needs its value, and does nothing if there is
      // none. Inside this function, the local `host` hides the imported one.
      const host = siteHost(state);
      if (host) dispatch({ ui: { clearData: { host } } });
    },
  },
  {
    name: 'passkeys',
    label: 'Passkeys',
    icon: KeyRound,
    palette: { group: 'Tools', keywords: 'pin sign in security key' },
    menu: { in: 'services', at: 10, row: () => ({ submenu: () => <PasskeyPane /> }) },
    run: showInMenu('passkeys'),
  },
  {
    name: 'app-grants',
    label: 'Web Apps on This Computer…',
    icon: AppWindow,
    palette: { group: 'Tools', keywords: 'rights permissions files programs secrets allowed' },
    menu: { in: 'services', at: 15 },
    unless: onlyInOrdinaryWindows,
    // Without a desktop host, the optional call does nothing and raises no error. The other
    // messages to the desktop in this list work the same way.
    run: () => host.desktop?.tell('app-grants'),
  },
  {
    name: 'mcp',
    label: 'MCP Servers',
    icon: Layers2,
    palette: { group: 'Tools', keywords: 'tool servers model context protocol services connect' },
    menu: { in: 'services', at: 20, row: () => ({ submenu: () => <McpPane /> }) },
    run: showInMenu('mcp'),
  },
  {
    name: 'add-tool-server',
    label: 'Add a tool server…',
    icon: Layers2,
    palette: { group: 'Tools', keywords: 'mcp model context protocol connect services' },
    // A string is the reason why the command isn't available, null means that it is.
    unless: ({ privateWindow }) => (privateWindow ? 'Not in private windows' : null),
    run: ({ dispatch }) => dispatch({ ui: { dialog: 'toolServers' } }),
  },
  {
    name: 'extensions',
    label: 'Extensions',
    icon: Puzzle,
    palette: { group: 'Tools', keywords: 'add-ons addons plugins' },
    menu: { in: 'services', at: 30 },
    run: ({ dispatch }) => dispatch({ ui: { extensions: true } }),
  },
  {
    name: 'binaries',
    label: 'Bundled tools',
    icon: Wrench,
    palette: { group: 'Tools', keywords: 'command line programs download install' },
    menu: { in: 'services', at: 50, row: () => ({ submenu: () => <ToolsPane /> }) },
    run: showInMenu('binaries'),
  },
  {
    name: 'sync',
    label: 'Sync',
    icon: RefreshCw,
    palette: { group: 'Tools', keywords: 'recovery passphrase key devices' },
    unless: notInPrivateWindows,
    run: showInMenu('sync'),
    menu: {
      in: 'services',
      at: 60,
      // Here the submenu is a list of rows, while the passkeys and MCP commands give a function
      // that renders a pane. The separator sets the destructive row apart from the two passphrase
      // rows.
      row: () => ({
        submenu: [
          { id: 'sync:set', label: 'Set recovery passphrase…', run: () => host.desktop?.tell('sync-set-passphrase') },
          {
            id: 'sync:recover',
            label: 'Recover with passphrase…',
            run: () => host.desktop?.tell('sync-recover-passphrase'),
          },
          SEPARATOR,
          {
            id: 'sync:destroy',
            label: 'Destroy sync key…',
            danger: true,
            run: () => host.desktop?.tell('sync-destroy-key'),
          },
        ],
      }),
    },
  },
  {
    name: 'remote-desktops',
    label: 'Remote desktops…',
    icon: MonitorSmartphone,
    palette: { group: 'Tools', keywords: 'host other devices phone computer access name' },
    menu: { in: 'services', at: 64 },
    run: () => host.desktop?.tell('remote-desktops'),
  },
  {
    name: 'background-tasks',
    label: 'Background tasks…',
    icon: ListTodo,
    palette: { group: 'Tools', keywords: 'running programs builds watchers coding stop process' },
    menu: { in: 'services', at: 66 },
    run: () => host.desktop?.tell('background-tasks'),
  },
  {
    name: 'http-cache',
    label: 'HTTP Cache Size…',
    icon: HardDrive,
    palette: { group: 'Tools', keywords: 'disk storage space cached files' },
    menu: { in: 'services', at: 68 },
    // The message has a longer name than the command, so the two can't be derived from each other.
    run: () => host.desktop?.tell('http-cache-settings'),
  },
  {
    name: 'toasts',
    label: 'Test notifications',
    icon: Bell,
    menu: {
      in: 'tools',
      at: 110,
      // This command has no `run`, only its submenu does something. The entry `push`, for example,
      // becomes a row with the id 'toast:push' and the label 'Web push'.
      row: () => ({
        submenu: Object.entries(SAMPLE_TOASTS).map(([kind, label]) => ({
          id: `toast:${kind}`,
          label,
          stays: true,
          run: () => host.desktop?.tell('demo-toast', { kind }),
        })),
      }),
    },
  },
];

/** The site of the page in front, with the port: another port is another site. */
const siteHost = (state: ChromeState): string | undefined =>
  URL.parse((popupOf(state.activeTabId) ?? activeTab(state))?.url ?? '')?.host;

/**
 * Shared by all calls, because the dialog state doesn't yet show that a form is coming while the
 * capture is under way.
 */
let isPicturing = false;

/** Opens the feedback form. Captures the window first so that the form isn't in the picture, which can take a while on a busy machine. */
async function openFeedback({ state, getState, dispatch }: CommandContext): Promise<void> {
  // Ignores a repeated request both during the capture and once the form is open.
  if (isPicturing || state.ui.dialog === 'feedback') return;
  isPicturing = true;
  await host.ask('feedback-precapture');
  isPicturing = false;
  // Reads the state again, since `state` is a snapshot from before the wait. If the palette was
  // opened during the capture, `cmdk` is now set and the form stays closed.
  const { cmdk, quibMenu, dialog } = getState().ui;
  if (!cmdk && !quibMenu && !dialog) dispatch({ ui: { dialog: 'feedback' } }); // otherwise, the user has opened something else by now
}

/**
 * The count of blocked requests appears only while blocking is on. When it is off, the row has no
 * value, even if numbers from earlier are still there.
 */
function adblockRow({ config, adblock }: MenuView) {
  return {
    checked: config.adblock,
    stays: true,
    value: config.adblock ? blockedText(adblock) : undefined,
    title: config.adblock ? 'Turn off if a filter list is breaking this site' : 'Block ads and trackers',
  };
}

/**
 * Gives no text when there are no statistics or nothing has been blocked yet. A count of 1234
 * reads '1,234 blocked' in an English locale, as the separators follow the user's locale.
 */
function blockedText(stats: MenuView['adblock']): string | undefined {
  // Comes before the count, so an inactive blocker shows that it is starting even if it already
  // has a number.
  if (stats && !stats.active) return 'starting…';
  return stats && stats.blocked > 0 ? `${stats.blocked.toLocaleString()} blocked` : undefined;
}
