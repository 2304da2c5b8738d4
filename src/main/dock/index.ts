/** The tabs, apps and groups of each identity, which all its windows share. */
import type { Capability } from '../shell/index.ts';
import { dockCommands } from './commands.ts';
import { leaveDocks } from './docks.ts';
import { dockState, firstAddress } from './first-state.ts';
import { transferCommands } from './show-tab-in-window.ts';

export { rememberAppColors } from './app-colors.ts';
export { type DockAppRecord, type DockTabRecord, type PersistedDock, sanitizePersistedDock } from './dock-file.ts';
export type { DockStore } from './dock-store.ts';
export { dockScope, dockScopeFor, dockStore, withOpenedTab } from './docks.ts';

export const dock: Capability = {
  name: 'dock',
  commands: { ...dockCommands, ...transferCommands },
  firstPage: firstAddress,
  state: dockState,
  windowClosed: leaveDocks,
};
