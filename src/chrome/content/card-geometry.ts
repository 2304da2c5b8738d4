/** The position of the content card next to the sidebar and the docked panel. */
import { effectivePanelPosition, isChromeFlush, isSidebarFloating, TOPBAR_H } from '../../shared/chrome-config.ts';
import type { ChromeState } from '../state/types.ts';

/** Space between the card and a panel. */
const GAP = 6;
const SIDEBAR = 'var(--sbw)';
type Insets = { top: string; right: string; bottom: string; left: string };

/** Minimum size of a panel, and the minimum space that the user can leave for the pages. */
export const PANEL_MIN = 160;
export const PANEL_BESIDE = 140;
/** The space for the pages that a panel takes only if the user makes it larger. In a small window, it is half of the room for both. */
export const PAGE_ROOM = 320;

/** A panel keeps its chosen size, but leaves room for the page when the window gets small. */
export function panelSize({ config, ui, ...state }: ChromeState): string {
  const { panel } = ui;
  if (!panel) return '0px';
  const isBelow = effectivePanelPosition(panel, config) === 'bottom';
  const sidebar = isBelow || isSidebarFloating({ ...state, config, ui }) ? '' : ` - ${SIDEBAR}`;
  const room = `(${isBelow ? '100vh' : '100vw'}${sidebar})`;
  const most = panel.isLarge ? `${room} - ${PANEL_BESIDE}px` : `${room} - ${PAGE_ROOM}px, ${room} / 2`;
  return `min(${panel.size}px, max(${PANEL_MIN}px, ${most}))`;
}

export function cardInsets(state: ChromeState): Insets {
  const safeTop = 'var(--fs-top, 0px)';
  if (state.fullscreenTabId) return { top: safeTop, right: '0px', bottom: '0px', left: '0px' };

  const {
    config,
    ui: { panel },
  } = state;
  const pad = isChromeFlush(state) ? '0px' : 'var(--pad)';
  const isTop = config.mode === 'top';
  const floating = isSidebarFloating(state);
  const panelAt = (edge: string) =>
    panel && effectivePanelPosition(panel, config) === edge ? `${panelSize(state)} + ${GAP}px` : null;
  const side = (edge: 'left' | 'right') => {
    const room = panelAt(edge);
    const hasSidebar = !floating && (isTop ? edge === 'left' : edge === config.side);
    if (!room) return hasSidebar ? SIDEBAR : pad;
    if (panel?.kind === 'chat') return sum(room, hasSidebar && !isTop && SIDEBAR);
    return sum(pad, room, hasSidebar && !isTop && SIDEBAR);
  };
  return {
    top: isTop && !floating ? sum(safeTop, `${TOPBAR_H}px`) : sum(safeTop, pad),
    right: side('right'),
    bottom: sum(pad, panelAt('bottom'), 'var(--billing-bar-h, 0px)'),
    left: side('left'),
  };
}

const sum = (...lengths: (string | null | false)[]): string => `calc(${lengths.filter(Boolean).join(' + ')})`;
