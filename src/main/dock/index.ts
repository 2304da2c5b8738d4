export { rememberAppColors } from './app-colors.ts';
export {
  dockPart,
  dockScope,
  dockScopeFor,
  dockStore,
  hibernateRestoredTabs,
  pushDockSnapshot,
  withOpenedTab,
} from './docks.ts';
export type { DockScope } from './dock-scope.ts';
export { dockRecoveryMessage } from './dock-snapshot.ts';
export type { DockPushPayload, DockStore } from './dock-store.ts';
export { captureTabThumb, pruneTabThumbs } from './tab-thumbs.ts';
export { normalizeTransferLabel, TabDrags, tabTransferTargets } from './tab-transfer.ts';
