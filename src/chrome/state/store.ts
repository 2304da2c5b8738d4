/** The chrome page's state, changed only by patches. */
import { defaultConfig } from '../../shared/chrome-config.ts';
import { otherHalf, reconcileSplit, routeActiveIntoPane } from '../../shared/split.ts';
import type { ChromeAction, ChromePatch, ChromeState, ChromeUiState, Dispatch } from './types.ts';

const closed: ChromeUiState = {
  cmdk: false,
  quibMenu: false,
  fullscreen: false,
  revealSide: null,
  find: false,
  findsNothing: null,
  contextMenu: null,
  panel: null,
  chatShare: null,
  chatMenu: false,
  dialog: null,
  permission: null,
  displayMedia: null,
  certPrompt: null,
  account: null,
};

export const initialState: ChromeState = {
  // A window counts as secondary until the main process says otherwise, so that it never flashes what only the primary shows.
  primaryWindow: false,
  privateWindow: false,
  profile: null,
  tabs: [],
  apps: [],
  groups: [],
  activeTabId: null,
  activeAppId: null,
  theme: 'light',
  themeSource: 'system',
  fullscreenTabId: null,
  split: null,
  config: defaultConfig,
  ui: closed,
  downloads: [],
  toasts: [],
  update: { status: 'idle' },
  extensions: { installed: [], states: {}, manifests: {} },
};

export type ChromeStore = {
  getState(): ChromeState;
  /** Called after each change. */
  subscribe(listener: () => void): () => void;
  dispatch: Dispatch;
};

export function createChromeStore(state: ChromeState = initialState): ChromeStore {
  const listeners = new Set<() => void>();
  return {
    getState: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispatch(action) {
      const next = applyPatchOrUpdater(state, action);
      if (next === state) return;
      state = next;
      for (const listener of [...listeners]) listener();
    },
  };
}

export function applyPatchOrUpdater(state: ChromeState, action: ChromeAction): ChromeState {
  return applyPatch(state, typeof action === 'function' ? action(state) : action);
}

export function applyPatch(state: ChromeState, patch: ChromePatch): ChromeState {
  let merged = patch.tabPatch ? withTab(state, patch.tabPatch) : withFields(state, patch);
  if (merged === state) return state;
  const other = otherHalf(state, merged);
  if (other) {
    const { app = null } = merged.tabs.find(({ id }) => id === other) ?? {};
    merged = { ...merged, activeTabId: other, activeAppId: app };
  }
  let split = reconcileSplit(merged);
  if (!patch.tabPatch) split = routeActiveIntoPane(state, { ...merged, split });
  return split === merged.split ? merged : { ...merged, split };
}

function withTab(state: ChromeState, { id, patch }: NonNullable<ChromePatch['tabPatch']>): ChromeState {
  const index = state.tabs.findIndex((tab) => tab.id === id);
  const tab = state.tabs[index];
  if (!tab || !differs(tab, patch)) return state;
  return { ...state, tabs: state.tabs.with(index, { ...tab, ...patch }) };
}

/**
 * Changes fields of the state. Pages repeat themselves (titles, loading flags), so a patch without changes returns the same state and
 * notifies nobody.
 */
function withFields(
  state: ChromeState,
  { ui, tabPatch: _, ...fields }: Exclude<ChromePatch, { tabPatch: object }>,
): ChromeState {
  const newUi = ui && differs(state.ui, ui);
  if (!newUi && !differs(state, fields)) return state;
  return { ...state, ...fields, ui: newUi ? { ...state.ui, ...ui } : state.ui };
}

function differs<T extends object>(old: T, patch: Partial<T>): boolean {
  return (Object.keys(patch) as (keyof T)[]).some((key) => !Object.is(old[key], patch[key]));
}
