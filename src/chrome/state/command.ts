/** One record for each thing that the browser can be told to do. Palette, menus, keys and the main process all use it. */
import { host } from '#host';
import type { LucideIcon } from 'lucide-react';
import type { AdblockStats, ChromeTab, MenuInfo } from '../../shared/records.ts';
import { idInUse } from './refs.ts';
import { tabById } from './store-context.ts';
import type { ChromeState, CommandContext, MenuRow } from './types.ts';

export type { CommandContext, RunCommand } from './types.ts';

export type Command = {
  /** The name that keys (`shared/keys.ts`), menus, and the main process use for the command. */
  name: string;
  label: string;
  icon?: LucideIcon;
  /** Where the palette lists the command, and extra keywords for finding it. Without this, the palette doesn't list the command. */
  palette?: { group: PaletteGroup; keywords?: string };
  /** The command's place in the main menu. */
  menu?: MenuPlace;
  /** Why the command is unavailable now; null if it isn't. */
  unless?(state: WindowState): string | null;
  /**
   * True if the command would currently change nothing, so that the palette omits it. Keys still try, since the frame may learn of a change
   * late.
   */
  isIdle?(state: ChromeState): boolean;
  /** Absent for a menu row that only contains others. */
  run?(context: CommandContext, argument?: string): unknown;
};

export type PaletteGroup = 'Tabs' | 'Navigation' | 'Layout' | 'Appearance' | 'Tools' | 'View' | 'Account';

export type MenuPlace = {
  /** A section of the main menu; `frame/menus/main-menu.tsx` defines where it goes. */
  in: 'account' | 'window' | 'adblock' | 'devices' | 'services' | 'page' | 'tools';
  /** Rows with lower numbers come first. */
  at: number;
  label?: string;
  /** What the row shows beside its name; null omits the row. */
  row?(view: MenuView): Partial<MenuRow> | null;
};

export type WindowState = Pick<ChromeState, 'activeTabId' | 'profile' | 'privateWindow'>;
/** What the main menu knows while it is open. */
export type MenuView = WindowState &
  Pick<ChromeState, 'config' | 'themeSource' | 'update'> &
  Pick<ChromeState['ui'], 'account' | 'searchQueryUrl'> & {
    /** From the main process, so slightly delayed. */
    info: MenuInfo | null;
    adblock: AdblockStats | null;
    changeInfo(change: Partial<MenuInfo>): void;
  };

export const notInPrivateWindows = ({ privateWindow }: WindowState): string | null =>
  privateWindow ? 'Not in a private window' : null;

export const onlyInOrdinaryWindows = (state: WindowState): string | null =>
  notInPrivateWindows(state) ?? (host.phone || state.profile ? 'Only in windows of the default account' : null);

/** Opens the main menu at the row of a command that has a submenu. */
export const showInMenu =
  (name: string): NonNullable<Command['run']> =>
  ({ dispatch }) =>
    dispatch({ ui: { quibMenu: name } });

export const activeTab = (state: ChromeState): ChromeTab | null => tabById(state.tabs, state.activeTabId);

/** Tells the user something in a notification when a command would otherwise end silently. */
export function say(id: string, title: string, meta?: string): void {
  void host.desktop?.tell('show-browser-toast', { id, title, meta });
}

export function activePage(state: ChromeState): number | undefined {
  const id = idInUse(state.activeTabId);
  return id > 0 ? id : undefined;
}
