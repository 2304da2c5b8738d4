/** Commands for what is where (sidebar, panes, sleeping tabs, windows) and for how the frame looks. */
import { host } from '#host';
import { AppWindow, Expand, EyeOff, Moon, PanelLeft, ZoomOut } from 'lucide-react';
import type { ChromeConfig, Toast } from '../../shared/records.ts';
import { enterSplit, paneOf, survivingTab } from '../../shared/split.ts';
import { dockOf, hibernateTabs, selectTab } from '../state/app-model.ts';
import { changeConfig } from '../state/config-writes.ts';
import { dismissToast, upsertToast } from '../state/toast-model.ts';
import type { ChromeState } from '../state/types.ts';
import { Seg, type SegOption, Stepper } from '../ui/controls.tsx';
import type { MenuItem } from '../state/menu-items.ts';
import {
  type Command,
  type CommandContext,
  type MenuView,
  onlyInOrdinaryWindows,
  showInMenu,
} from '../state/command.ts';

type Theme = MenuView['themeSource'];
const THEMES: (SegOption<Theme> & { command: string })[] = [
  { v: 'light', label: 'Light', command: 'Light' },
  { v: 'dark', label: 'Dark', command: 'Dark' },
  { v: 'system', label: 'Auto', command: 'System' },
];

export const layoutCommands: Command[] = [
  {
    name: 'toggle-sidebar-side',
    label: 'Toggle sidebar side',
    palette: { group: 'Layout', keywords: 'left right move' },
    run: () => host.desktop?.tell('toggle-chrome-config', { field: 'side' }),
  },
  {
    name: 'toggle-sidebar-mode',
    label: 'Collapse / expand sidebar',
    palette: { group: 'Layout', keywords: 'rail min compact narrow hide show' },
    run: () => host.desktop?.tell('toggle-chrome-config', { field: 'mode' }),
  },
  {
    name: 'split',
    label: 'Split right',
    palette: { group: 'Layout', keywords: 'split screen pane side by side two' },
    run: (context) => {
      const { state, dispatch } = context;
      if (state.split) closeSplit(context);
      else dispatch({ split: enterSplit(state) });
    },
  },
  {
    name: 'close-split',
    label: 'Close split',
    palette: { group: 'Layout', keywords: 'unsplit single pane merge' },
    isIdle: ({ split }) => !split,
    run: closeSplit,
  },
  {
    name: 'hibernate-others',
    label: 'Hibernate other tabs',
    palette: { group: 'Tabs', keywords: 'sleep memory suspend' },
    isIdle: (state) => othersAwake(state).length === 0,
    run: ({ state, dispatch }) => dispatch(hibernateTabs(state, othersAwake(state))),
  },
  {
    name: 'show-tab-in-window',
    label: 'Show tab in another window…',
    icon: Expand,
    palette: { group: 'Tabs', keywords: 'move send transfer desktop shared dock' },
    menu: { in: 'tools', at: 80 },
    unless: (state) => onlyInOrdinaryWindows(state) ?? (state.activeTabId === null ? 'No tab is open' : null),
    run: ({ state }) => state.activeTabId && host.desktop?.tell('show-tab-in-window', { tabId: state.activeTabId }),
  },
  ...THEMES.map(
    ({ v, command }): Command => ({
      name: `theme-${v}`,
      label: `Theme: ${command}`,
      palette: {
        group: 'Appearance',
        keywords: `appearance color mode${v === 'dark' ? ' night' : v === 'system' ? ' auto' : ''}`,
      },
      run: () => host.desktop?.tell('set-theme', v),
    }),
  ),
  {
    name: 'theme',
    label: 'Theme',
    icon: Moon,
    menu: { in: 'window', at: 20, row: themeRow },
  },
  {
    name: 'zoom',
    label: 'Zoom',
    icon: ZoomOut,
    palette: { group: 'View', keywords: 'in out reset bigger larger smaller text font size' },
    menu: { in: 'window', at: 30, row: zoomRow },
    run: showInMenu('zoom'),
  },
  {
    name: 'new-window',
    label: 'New window',
    icon: AppWindow,
    palette: { group: 'Tabs', keywords: 'open create' },
    menu: { in: 'window', at: 50 },
    run: () => host.desktop?.tell('open-new-window'),
  },
  {
    name: 'new-private-window',
    label: 'New private window',
    icon: EyeOff,
    palette: { group: 'Tabs', keywords: 'open create secret hidden anonymous incognito browsing privacy history tab' },
    menu: { in: 'window', at: 55 },
    run: () => host.desktop?.tell('open-private-window'),
  },
  {
    name: 'sidebar',
    label: 'Sidebar',
    icon: PanelLeft,
    menu: { in: 'window', at: 60, row: ({ config }) => ({ submenu: sidebarRows(config) }) },
  },
];

const othersAwake = (state: ChromeState): string[] =>
  state.tabs
    .filter((tab) => !tab.hibernated && tab.id !== state.activeTabId && !paneOf(state, tab.id))
    .map(({ id }) => id);

function closeSplit({ state, dispatch }: CommandContext): void {
  const surviving = survivingTab(state);
  dispatch({ ...(surviving && selectTab(dockOf(state), surviving)), split: null });
}

function themeRow({ themeSource }: MenuView) {
  const set = (theme: Theme) => void host.desktop?.tell('set-theme', theme);
  return {
    control: <Seg value={themeSource} options={THEMES} onPick={set} />,
    step: (direction: 1 | -1) => {
      const at = THEMES.findIndex(({ v }) => v === themeSource);
      set(THEMES.at((at + direction) % THEMES.length)!.v);
    },
    spoken: themeSource,
  };
}

function zoomRow({ info, changeInfo }: MenuView) {
  const value = `${info?.zoomPct ?? 100}%`;
  const step = (dir: 1 | -1) =>
    void host.desktop?.ask('zoom-step', { dir }).then((answer) => {
      if (answer) changeInfo({ zoomPct: answer.zoomPct });
    });
  return { control: <Stepper value={value} onStep={step} />, step, spoken: value };
}

/** Nothing in the window shows where its tabs and buttons have gone. */
const sidebarHides = (mode: ChromeConfig['mode'], side: ChromeConfig['side']): Toast => ({
  id: 'sidebar-hidden',
  kind: 'info',
  title: 'The sidebar hides itself',
  meta: `To see it, move the pointer to the ${mode === 'top' ? 'top' : side} edge of the window.`,
  lifetime: 'auto',
  durationMs: 12_000,
});

function sidebarRows({ mode, side, autohide, metrics }: ChromeConfig): MenuItem[] {
  const row = (id: string, label: string, checked: boolean, change: Partial<ChromeConfig>) => ({
    id: `sidebar:${id}`,
    label,
    checked,
    stays: true,
    run: ({ dispatch }: CommandContext) => {
      changeConfig(dispatch, change);
      const notice = sidebarHides(mode, side);
      if (change.autohide) dispatch(({ toasts }) => ({ toasts: upsertToast(toasts, notice) }));
      else if (autohide) dispatch(({ toasts }) => ({ toasts: dismissToast(toasts, notice.id) }));
    },
  });
  return [
    row('left', 'Left', mode === 'full' && side === 'left', { side: 'left', mode: 'full' }),
    row('right', 'Right', mode === 'full' && side === 'right', { side: 'right', mode: 'full' }),
    row('top', 'Top bar', mode === 'top', { mode: 'top' }),
    row('autohide', 'Auto-hide', autohide, { autohide: !autohide }),
    row('min', 'Small', mode === 'min', { mode: mode === 'min' ? 'full' : 'min' }),
    row('metrics', 'Show CPU & memory', metrics, { metrics: !metrics }),
  ];
}
