import type { SidebarApp, SidebarTab } from '../../shared/older-chrome-api.ts';

export const state = {
  /** The apps in dock order. */
  apps: [] as SidebarApp[],
  tabs: [] as SidebarTab[],
  /** The app that was chosen last, by the user or by a page that became active. */
  picked: null as string | null,
  /** The app of the tab that was active at the last update. */
  lastActive: null as string | null,
  side: 'left' as 'left' | 'right',
  offsetX: 0,
  /** True until the first update: what exists from the start doesn't slide in. */
  isFirst: true,
  isDragging: false,
};

let draw = () => {};
export const onChange = (run: () => void): void => void (draw = run);

/** Changes the state and draws it. During a drag, the change is only recorded, and drawn at the end. */
export function update(change: Partial<typeof state>): void {
  Object.assign(state, change);
  if (!state.isDragging) draw();
}

export const activeTab = () => state.tabs.find(({ active }) => active);
export const tabsOf = (appId: string | null) => state.tabs.filter(({ app }) => app === appId);
export const appOf = (appId: string | null) => state.apps.find((app) => app.appId === appId);

export function selectedApp(): string | null {
  if (appOf(state.picked)) return state.picked;
  return activeTab()?.app ?? state.apps[0]?.appId ?? null;
}
