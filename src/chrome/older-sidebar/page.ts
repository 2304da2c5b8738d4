/**
 * An earlier version of the sidebar, for hosts that still use the previous frame: a separate page that talks through `browser` (see
 * `src/shared/older-chrome-api.ts`). None of our windows loads it, and nothing else here uses this folder; its styles are the frame's.
 * The build makes a single document of it, the text `SIDEBAR_HTML` in `dist/sidebar-html.js`.
 */
import type { SidebarApp, SidebarConfig } from '../../shared/older-chrome-api.ts';
import { hear } from './bridge.ts';
import { returnFocus, showTooltips } from './habits.ts';
import { makePanel } from './panel.ts';
import { makeRail } from './rail.ts';
import { onChange, state, update } from './state.ts';
import { makeTopBar } from './top-bar.ts';
import './page.css';

const UPDATING = ['available', 'downloading', 'downloaded', 'installing'];

const root = document.documentElement;
const roles = { full: makePanel(), rail: makeRail(), topbar: makeTopBar() };
document.body.append(...Object.values(roles).map(({ element }) => element));
returnFocus();
showTooltips();

let shown: NonNullable<SidebarConfig['role']> = 'full';
const arrange = ({ role = 'full', side = 'left', autohide = false }: SidebarConfig) => {
  shown = role;
  root.classList.toggle('floating', autohide);
  root.dataset.side = side;
  for (const [name, { element }] of Object.entries(roles)) element.hidden = name !== role;
};
arrange({});
onChange(() => {
  roles[shown].show();
  state.isFirst = false;
});
update({});

hear('onTheme', (theme) => {
  root.dataset.theme = theme;
});
hear('onSidebarConfig', (config) => {
  arrange(config);
  update({ offsetX: config.offsetX ?? 0, side: config.side ?? 'left' });
});
hear('onUpdateStatus', ({ status }) => {
  for (const mark of document.querySelectorAll('.mark')) mark.classList.toggle('dot', UPDATING.includes(status));
});
hear('onDockApps', (apps) => update({ apps: apps.toSorted((a, b) => orderOf(a) - orderOf(b)) }));
hear('onTabs', (tabs) => {
  const app = tabs.find(({ active }) => active)?.app ?? null;
  // When another app becomes active, no matter how, its tabs are shown. Updates for the same app keep the one that the user picked.
  const isNew = app !== state.lastActive;
  update({ tabs, lastActive: app, ...(isNew && app !== null && { picked: app }) });
});

const orderOf = ({ order = 0 }: SidebarApp) => order;
