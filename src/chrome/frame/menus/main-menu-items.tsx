import {
  AppWindow,
  ArrowUp,
  Bell,
  BookOpen,
  Camera,
  ChartNoAxesColumn,
  ChevronsLeftRight,
  Clock,
  CreditCard,
  Download,
  Expand,
  Globe,
  Import,
  KeyRound,
  Layers2,
  MessageSquare,
  Mic,
  Moon,
  PanelLeft,
  Puzzle,
  RefreshCw,
  Search,
  Shield,
  User,
  Volume2,
  Wrench,
  ZoomOut,
} from 'lucide-react';
import type { AccountMenu, AdblockStats, MenuInfo, UpdateStatus } from '../../../shared/records.ts';
import { PAGE_TRANSLATION_TARGETS } from '../../../shared/translation-rules.ts';
import type { ChromeState } from '../../state/types.ts';
import { Seg, Stepper, type SegOption } from '../../ui/controls.tsx';
import { type MenuItem, type MenuRow, sections, SEPARATOR } from '../../ui/overlay/index.ts';
import { isMac } from '../title-bar.tsx';
import { searchProviders } from '../palette/search-providers.ts';
import { AccountsPane, McpPane, PasskeyPane, ToolsPane } from './panes.tsx';

type Theme = ChromeState['themeSource'];
export type MainMenuState = Pick<
  ChromeState,
  'activeTabId' | 'config' | 'themeSource' | 'update' | 'profile' | 'privateWindow'
> & {
  account: AccountMenu | null;
  searchQueryUrl?: string;
  info: MenuInfo | null;
  adblock: AdblockStats | null;
  stepZoom(direction: 1 | -1): void;
  setTheme(theme: Theme): void;
};

export const FEEDBACK_SHORTCUT = isMac ? '⌘J' : 'Ctrl+J';
const THEMES: SegOption<Theme>[] = [
  { v: 'light', label: 'Light' },
  { v: 'dark', label: 'Dark' },
  { v: 'system', label: 'Auto' },
];
const SAMPLE_TOASTS: Record<string, string> = {
  update: 'Restart to update',
  'update-progress': 'Downloading update',
  download: 'Download in progress',
  'download-done': 'Download complete',
  push: 'Web push',
  info: 'Info message',
};

export function mainMenuItems(state: MainMenuState): MenuItem[] {
  const { info, config, profile, privateWindow, themeSource, stepZoom, setTheme } = state;
  const account = info?.account ?? state.account;
  const signedOut = account?.loggedIn === false;
  const named = !!account?.loggedIn && !!account.name;
  const zoom = `${info?.zoomPct ?? 100}%`;
  const ordinary = !privateWindow && !profile;
  const elsewhere = privateWindow ? 'Not in a private window' : 'Only in windows of the default account';
  const stepTheme = (direction: 1 | -1) => {
    const at = THEMES.findIndex(({ v }) => v === themeSource);
    setTheme(THEMES.at((at + direction) % THEMES.length)!.v);
  };
  return sections(
    [
      {
        heading: true,
        label: (
          <span className="wordmark">
            quibnet<b aria-hidden>.</b>
          </span>
        ),
        value: info ? `v${info.version}` : '',
      },
      ...(named
        ? [
            {
              id: 'account',
              icon: <span className="avatar round">{initials(account.name)}</span>,
              label: account.name,
              description: 'quibnet account',
            },
          ]
        : []),
      updateRow(state.update),
      ...(signedOut
        ? []
        : [
            {
              id: 'billing',
              icon: <CreditCard />,
              label: 'Billing',
              value: account ? billingText(account) : undefined,
            },
          ]),
      {
        id: 'search',
        icon: <Search />,
        label: 'Search',
        submenu: engineRows(info?.searchQueryUrl || state.searchQueryUrl),
      },
      ...(named ? [] : [{ id: 'account', icon: <User />, label: signedOut ? 'Log in' : 'Account' }]),
    ],
    [
      {
        id: 'accounts',
        icon: <User />,
        label: profile?.name ? `Account: ${profile.name}` : 'Accounts',
        submenu: () => <AccountsPane />,
      },
      {
        id: 'theme',
        icon: <Moon />,
        label: 'Theme',
        control: <Seg value={themeSource} options={THEMES} onPick={setTheme} />,
        step: stepTheme,
        spoken: themeSource,
      },
      {
        id: 'zoom',
        icon: <ZoomOut />,
        label: 'Zoom',
        control: <Stepper value={zoom} onStep={stepZoom} />,
        step: stepZoom,
        spoken: zoom,
      },
      { id: 'fullscreen', icon: <Expand />, label: 'Fullscreen' },
      { id: 'new-window', icon: <AppWindow />, label: 'New window' },
      { id: 'sidebar', icon: <PanelLeft />, label: 'Sidebar', submenu: sidebarRows(config) },
    ],
    [
      {
        id: 'adblock',
        icon: <Shield />,
        label: 'Block ads',
        checked: config.adblock,
        value: blockedText(config.adblock, state.adblock),
        title: config.adblock ? 'Turn off if a filter list is breaking this site' : 'Block ads and trackers',
      },
    ],
    [
      { id: 'media', icon: <Camera />, label: 'Camera', value: 'Devices' },
      { id: 'media', icon: <Mic />, label: 'Microphone', value: 'Devices' },
      { id: 'media', icon: <Volume2 />, label: 'Speaker', value: 'Devices' },
    ],
    [
      { id: 'passkeys', icon: <KeyRound />, label: 'Passkeys', submenu: () => <PasskeyPane /> },
      { id: 'mcp', icon: <Layers2 />, label: 'MCP Servers', submenu: () => <McpPane /> },
      { id: 'extensions', icon: <Puzzle />, label: 'Extensions' },
      {
        id: 'import-bookmarks',
        icon: <Import />,
        label: 'Import browser data…',
        disabled: !ordinary,
        title: ordinary ? undefined : elsewhere,
      },
      { id: 'binaries', icon: <Wrench />, label: 'Bundled tools', submenu: () => <ToolsPane /> },
      {
        id: 'sync',
        icon: <RefreshCw />,
        label: 'Sync',
        submenu: [
          { id: 'sync:set', label: 'Set recovery passphrase…' },
          { id: 'sync:recover', label: 'Recover with passphrase…' },
          SEPARATOR,
          { id: 'sync:destroy', label: 'Destroy sync key…', danger: true },
        ],
      },
      info?.isDefaultBrowser === true
        ? { id: 'default-browser', icon: <Globe />, label: 'Default browser', checked: true, disabled: true }
        : { id: 'default-browser', icon: <Globe />, label: 'Make default browser' },
    ],
    [
      { id: 'reader', icon: <BookOpen />, label: 'Reader mode' },
      {
        id: 'translate',
        icon: <Globe />,
        label: 'Translate page',
        submenu: [
          ...PAGE_TRANSLATION_TARGETS.map(({ code, label }) => ({ id: `translate:${code}`, label })),
          SEPARATOR,
          { id: 'translate:restore', label: 'Original language' },
        ],
      },
      { id: 'inspector', icon: <ChevronsLeftRight />, label: 'Toggle Inspector' },
      { id: 'task-manager', icon: <ChartNoAxesColumn />, label: 'Task Manager' },
      { id: 'downloads', icon: <Download />, label: 'Downloads' },
      { id: 'history', icon: <Clock />, label: 'History' },
      { id: 'passwords', icon: <KeyRound />, label: 'Passwords' },
      {
        id: 'show-tab-window',
        icon: <Expand />,
        label: 'Show tab in another window…',
        disabled: !ordinary || !state.activeTabId,
        title: ordinary ? undefined : elsewhere,
      },
      { id: 'protection', icon: <Shield />, label: 'Protection' },
      { id: 'feedback', icon: <MessageSquare />, label: 'Send feedback…', accel: FEEDBACK_SHORTCUT },
      {
        id: 'toasts',
        icon: <Bell />,
        label: 'Test notifications',
        submenu: Object.entries(SAMPLE_TOASTS).map(([kind, label]) => ({ id: `toast:${kind}`, label })),
      },
    ],
  );
}

function updateRow({ status, version, percent = 0 }: UpdateStatus): MenuRow {
  if (status === 'downloaded')
    return { id: 'update', icon: <ArrowUp />, label: 'Restart to update', value: `v${version}`, accent: true };
  const busy = { id: 'update-busy', icon: <RefreshCw />, disabled: true };
  if (status === 'downloading') return { ...busy, label: 'Downloading update…', value: `${Math.round(percent)}%` };
  if (status === 'checking') return { ...busy, label: 'Checking for updates…' };
  if (status === 'available') return { ...busy, label: 'Downloading update…', value: `v${version}` };
  return { id: 'check-updates', icon: <RefreshCw />, label: 'Check for updates' };
}

function engineRows(queryUrl: string | undefined): MenuItem[] {
  const providers = searchProviders();
  const current = providers.find((provider) => provider.queryUrl === queryUrl) ?? providers[0];
  return providers.map((provider) => ({
    id: `engine:${provider.id}`,
    label: provider.name,
    checked: provider === current,
  }));
}

function sidebarRows({ mode, side, autohide, metrics }: ChromeState['config']): MenuItem[] {
  return [
    { id: 'sidebar:left', label: 'Left', checked: mode === 'full' && side === 'left' },
    { id: 'sidebar:right', label: 'Right', checked: mode === 'full' && side === 'right' },
    { id: 'sidebar:top', label: 'Top bar', checked: mode === 'top' },
    { id: 'sidebar:autohide', label: 'Auto-hide', checked: autohide },
    { id: 'sidebar:min', label: 'Small', checked: mode === 'min' },
    { id: 'sidebar:metrics', label: 'Show CPU & memory', checked: metrics },
  ];
}

export function billingText({ subscribed, billingState, creditsUsd = 0 }: AccountMenu): string {
  if (!subscribed && billingState === 'outOfBalance') return 'Out of credits';
  return `${subscribed ? 'Subscribed' : billingState === 'lowBalance' ? 'Low balance' : 'Credits'} · $${creditsUsd.toFixed(2)}`;
}

function blockedText(on: boolean, stats: AdblockStats | null): string | undefined {
  if (!on || !stats) return undefined;
  if (!stats.active) return 'starting…';
  return stats.blocked > 0 ? `${stats.blocked.toLocaleString()} blocked` : undefined;
}

const initials = (name = ''): string =>
  name
    .trim()
    .split(/\s+/)
    .slice(0, 2)
    .map((word) => word.charAt(0).toUpperCase())
    .join('') || '?';
