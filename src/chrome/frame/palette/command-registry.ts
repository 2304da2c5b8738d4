/** The commands that the palette offers. */
import type { CommandArguments, VantleCommand } from '../../../shared/bridge/vantle-commands.ts';
import type { ChromeCommand } from '../../../shared/keys.ts';
import { PAGE_TRANSLATION_TARGETS } from '../../../shared/translation-rules.ts';
import type { CommandCtx } from '../../state/commands.ts';

export type PaletteCommand = {
  id: string;
  title: string;
  group: string;
  /** Further words by which it is found. */
  keywords?: string;
  available?(context: CommandCtx): boolean;
  run(context: CommandCtx): void;
};

const run = (command: ChromeCommand, argument?: string) => ({
  run: (context: CommandCtx) => context.run(command, argument),
});
const invoke = <Command extends VantleCommand>(command: Command, ...args: CommandArguments<Command>) => ({
  run: (context: CommandCtx) => context.invoke(command, ...args),
});

export const commandCatalog: PaletteCommand[] = [
  { id: 'new-tab', title: 'New tab', group: 'Tabs', keywords: 'open create', ...run('new-tab') },
  { id: 'close-tab', title: 'Close tab', group: 'Tabs', ...run('close-tab') },
  {
    id: 'reopen-closed-tab',
    title: 'Reopen closed tab',
    group: 'Tabs',
    keywords: 'restore recently closed undo',
    ...run('reopen-closed-tab'),
  },
  {
    id: 'reopen-closed-window',
    title: 'Reopen closed window',
    group: 'Tabs',
    keywords: 'restore recently closed window undo',
    ...run('reopen-closed-window'),
  },
  { id: 'reload', title: 'Reload', group: 'Navigation', keywords: 'refresh', ...run('reload') },
  { id: 'back', title: 'Back', group: 'Navigation', ...run('back') },
  { id: 'forward', title: 'Forward', group: 'Navigation', ...run('forward') },
  { id: 'go-home', title: 'Go home', group: 'Navigation', keywords: 'home start url app landing', ...run('go-home') },
  {
    id: 'toggle-sidebar-side',
    title: 'Toggle sidebar side',
    group: 'Layout',
    keywords: 'left right move',
    ...run('toggle-sidebar-side'),
  },
  {
    id: 'toggle-sidebar-mode',
    title: 'Collapse / expand sidebar',
    group: 'Layout',
    keywords: 'rail min compact narrow',
    ...run('toggle-sidebar-mode'),
  },
  { id: 'split', title: 'Split right', group: 'Layout', keywords: 'split pane side by side two', ...run('split') },
  {
    id: 'close-split',
    title: 'Close split',
    group: 'Layout',
    keywords: 'unsplit single pane merge',
    ...run('close-split'),
  },
  {
    id: 'hibernate-others',
    title: 'Hibernate other tabs',
    group: 'Tabs',
    keywords: 'sleep memory suspend',
    ...run('hibernate-others'),
  },
  {
    id: 'show-tab-in-window',
    title: 'Show tab in another window…',
    group: 'Tabs',
    keywords: 'move send transfer desktop shared dock',
    available: (context) => context.canShowTabInAnotherWindow,
    ...run('show-tab-in-window'),
  },
  {
    id: 'theme-light',
    title: 'Theme: Light',
    group: 'Appearance',
    keywords: 'appearance color',
    ...invoke('set-theme', 'light'),
  },
  {
    id: 'theme-dark',
    title: 'Theme: Dark',
    group: 'Appearance',
    keywords: 'appearance color',
    ...invoke('set-theme', 'dark'),
  },
  {
    id: 'theme-system',
    title: 'Theme: System',
    group: 'Appearance',
    keywords: 'appearance color auto',
    ...invoke('set-theme', 'system'),
  },
  {
    id: 'task-manager',
    title: 'Task Manager',
    group: 'Tools',
    keywords: 'cpu memory processes',
    ...run('toggle-task-manager'),
  },
  { id: 'downloads', title: 'Downloads', group: 'Tools', ...run('toggle-downloads') },
  {
    id: 'import-bookmarks',
    title: 'Import browser data…',
    group: 'Tools',
    keywords: 'migrate chrome chromium history netscape html json favorites saved pages tab groups',
    available: (context) => context.canImportBrowserData,
    ...run('import-bookmarks'),
  },
  {
    id: 'history',
    title: 'History',
    group: 'Tools',
    keywords: 'browsing history visits recently closed',
    ...run('toggle-history'),
  },
  {
    id: 'passwords',
    title: 'Passwords',
    group: 'Tools',
    keywords: 'credentials logins vault security',
    ...run('toggle-passwords'),
  },
  {
    id: 'protection',
    title: 'Protection status',
    group: 'Tools',
    keywords: 'security phishing malware safe browsing reputation',
    ...run('toggle-protection'),
  },
  { id: 'chat', title: 'Quib Chat', group: 'Tools', keywords: 'message conversation discuss', ...run('toggle-chat') },
  {
    id: 'share-chat',
    title: 'Discuss this page in Quib Chat…',
    group: 'Tools',
    keywords: 'share send link conversation',
    ...run('share-chat'),
  },
  { id: 'inspector', title: 'Inspector', group: 'Tools', keywords: 'devtools debug', ...run('toggle-inspector') },
  {
    id: 'sessions',
    title: 'Devices',
    group: 'Tools',
    keywords: 'sessions docks sync cross-device open here send to',
    ...run('toggle-sessions'),
  },
  {
    id: 'feedback',
    title: 'Send Feedback',
    group: 'Tools',
    keywords: 'bug report feature idea',
    ...run('open-feedback'),
  },
  {
    id: 'media',
    title: 'Camera & Microphone',
    group: 'Tools',
    keywords: 'camera mic microphone speaker device webcam',
    ...run('open-media'),
  },
  { id: 'reader', title: 'Reader mode', group: 'View', keywords: 'read article readability clean', ...run('reader') },
  { id: 'print', title: 'Print…', group: 'View', keywords: 'print pdf paper', ...run('print') },
  {
    id: 'picture-in-picture',
    title: 'Picture in Picture',
    group: 'View',
    keywords: 'video media floating pip',
    ...run('picture-in-picture'),
  },
  ...PAGE_TRANSLATION_TARGETS.map(({ code, label }) => ({
    id: `translate-${code.toLowerCase()}`,
    title: `Translate page to ${label}`,
    group: 'View',
    keywords: 'language on-device local',
    ...run('translate-page', code),
  })),
  {
    id: 'translate-restore',
    title: 'Restore original page language',
    group: 'View',
    keywords: 'translation undo reset',
    ...run('translate-page', 'restore'),
  },
  { id: 'fullscreen', title: 'Fullscreen', group: 'View', ...invoke('toggle-fullscreen') },
  { id: 'settings', title: 'Settings', group: 'Account', keywords: 'account preferences', ...run('open-settings') },
];

/** Titles that begin with the query, then those that contain it, then matches of the further words. */
export function filterCommands(catalog: PaletteCommand[], query: string): PaletteCommand[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return catalog;
  const rank = ({ title, keywords = '' }: PaletteCommand) => {
    const at = title.toLowerCase().indexOf(wanted);
    if (at >= 0) return at === 0 ? 0 : 1;
    return keywords.toLowerCase().includes(wanted) ? 2 : 3;
  };
  return [0, 1, 2].flatMap((wantedRank) => catalog.filter((entry) => rank(entry) === wantedRank));
}
