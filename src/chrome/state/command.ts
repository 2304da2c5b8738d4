/** One record for each thing that the browser can be told to do. Palette, menus, keys and the main process all use it. */
import { host } from '#host';
import type { LucideIcon } from 'lucide-react';
import type { AdblockStats, ChromeTab, MenuInfo } from '../../shared/records.ts';
import { idInUse } from './refs.ts';
import { tabById } from './store-context.ts';
import type { ChromeState, CommandContext, MenuRow } from './types.ts';

export type { CommandContext, RunCommand } from './types.ts';

export type Command = {
  /** The name by which keys (`shared/keys.ts`), menus and the main process call the command. */
  name: string;
  label: string;
  icon?: LucideIcon;
  /**
   * Where the palette lists the command, and further words by which it is found there. The palette does not list a command without
   * this.
   */
  palette?: { group: PaletteGroup; keywords?: string };
  /** The command's place in the main menu. */
  menu?: MenuPlace;
  /** Why the command cannot be carried out now; null when it can. */
  unless?(state: WindowState): string | null;
  /**
   * True when the command would change nothing just now, so that the palette leaves it out. Keys try all the same: the frame may learn
   * of a change late.
   */
  isIdle?(state: ChromeState): boolean;
  /** Absent for a row of the menu that only holds others. */
  run?(context: CommandContext, argument?: string): unknown;
};

export type PaletteGroup = 'Tabs' | 'Navigation' | 'Layout' | 'Appearance' | 'Tools' | 'View' | 'Account';

export type MenuPlace = {
  /** A section of the main menu; `frame/menus/main-menu.tsx` says where it stands. */
  in: 'account' | 'window' | 'adblock' | 'devices' | 'services' | 'page' | 'tools';
  /** Rows with lower numbers come first. */
  at: number;
  label?: string;
  /** What the row shows beside its name; null leaves it out. */
  row?(view: MenuView): Partial<MenuRow> | null;
};

export type WindowState = Pick<ChromeState, 'activeTabId' | 'profile' | 'privateWindow'>;
/** What the main menu knows while it is open. */
export type MenuView = WindowState &
  Pick<ChromeState, 'config' | 'themeSource' | 'update'> &
  Pick<ChromeState['ui'], 'account' | 'searchQueryUrl'> & {
    /** From the main process, so a moment late. */
    info: MenuInfo | null;
    adblock: AdblockStats | null;
    changeInfo(change: Partial<MenuInfo>): void;
  };

export const notInPrivateWindows = ({ privateWindow }: WindowState): string | null =>
  privateWindow ? 'Not in a private window' : null;

export const onlyInOrdinaryWindows = (state: WindowState): string | null =>
  notInPrivateWindows(state) ?? (host.phone || state.profile ? 'Only in windows of the default account' : null);

/** Opens the main menu at the row of a command that has more behind it. */
export const showInMenu =
  (name: string): NonNullable<Command['run']> =>
  ({ dispatch }) =>
    dispatch({ ui: { quibMenu: name } });

export const activeTab = (state: ChromeState): ChromeTab | null => tabById(state.tabs, state.activeTabId);

/** Tells the user something in a notice, where a command would otherwise end in silence. */
export function say(id: string, title: string, meta?: string): void {
  void host.desktop?.tell('show-browser-toast', { id, title, meta });
}

export function activePage(state: ChromeState): number | undefined {
  const id = idInUse(state.activeTabId);
  return id > 0 ? id : undefined;
}
