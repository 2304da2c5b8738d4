/** Defaults and questions about the configuration of the frame. The main process keeps the record and limits its values. */
import type { ChromeConfig, PanelPos, PanelState, SectionMode, SidebarSide, TranslationRules } from './records.ts';

export const defaultTranslationRules: TranslationRules = {
  targetLanguage: 'en',
  alwaysLanguages: [],
  neverLanguages: [],
  alwaysSites: [],
  neverSites: [],
};

export const defaultConfig: ChromeConfig = {
  side: 'left',
  autohide: false,
  width: 300,
  mode: 'full',
  metrics: false,
  adblock: true,
  translationRules: defaultTranslationRules,
  collapsedSections: [],
  sectionModes: {},
  openChatConversationId: null,
  topGroup: null,
};

/** Each window has these for itself; the rest belongs to all windows of an identity. */
export const WINDOW_LOCAL_CONFIG_FIELDS = ['side', 'mode', 'autohide', 'width', 'topGroup'] as const;

export const DOCK_SECTION = 'dock';
export const CHATS_SECTION = 'chats';
export const UNGROUPED_SECTION = 'ungrouped';
export const SECTION_MODES: readonly SectionMode[] = ['icons', 'large', 'small'];
export const SECTION_MODE_LABELS: Record<SectionMode, string> = {
  icons: 'Icons',
  large: 'Large detail',
  small: 'Small detail',
};

export const RAIL_W = 58;
export const TOPBAR_H = 74;
export const DEFAULT_CHAT_PANEL_SIZE = 380;
export const CHAT_APP_ID = 'quib-chat';

type FrameState = {
  config: ChromeConfig;
  fullscreenTabId: string | null;
  ui: { fullscreen: boolean; revealSide: SidebarSide | null };
};

export function normalizeConversationId(value: unknown): string | null {
  return typeof value === 'string' ? value.trim().slice(0, 160) || null : null;
}

/** This and the next one return the same record when nothing changes, so that callers can skip the write. */
export function withOpenChatConversation(config: ChromeConfig, conversationId: unknown): ChromeConfig {
  const id = normalizeConversationId(conversationId);
  return id === config.openChatConversationId ? config : { ...config, openChatConversationId: id };
}

export function withSectionCollapsed(config: ChromeConfig, key: string, collapsed: boolean): ChromeConfig {
  if (isSectionCollapsed(config, key) === collapsed) return config;
  const others = config.collapsedSections.filter((section) => section !== key);
  return { ...config, collapsedSections: collapsed ? [...others, key] : others };
}

export function isSectionCollapsed(config: ChromeConfig, key: string): boolean {
  return config.collapsedSections.includes(key);
}

export const defaultSectionMode = (key: string): SectionMode => (key === DOCK_SECTION ? 'icons' : 'large');

export function sectionMode(config: ChromeConfig, key: string): SectionMode {
  return (Object.hasOwn(config.sectionModes, key) && config.sectionModes[key]) || defaultSectionMode(key);
}

export function withSectionMode(config: ChromeConfig, key: string, mode: SectionMode): ChromeConfig {
  return { ...config, sectionModes: { ...config.sectionModes, [key]: mode } };
}

export const sidebarWidth = (config: ChromeConfig): number => (config.mode === 'full' ? config.width : RAIL_W);
export const topBarHeight = (config: ChromeConfig): number => (config.mode === 'top' ? TOPBAR_H : 0);

/** A floating sidebar lies over the page instead of taking room beside it. */
export const isSidebarFloating = (state: FrameState): boolean => state.config.autohide || state.ui.fullscreen;

export function effectiveSide(state: FrameState): SidebarSide {
  return (isSidebarFloating(state) && state.ui.revealSide) || state.config.side;
}

/** The page reaches the window's edges, with no inset of the frame. */
export const isChromeFlush = (state: FrameState): boolean => isSidebarFloating(state) || state.fullscreenTabId !== null;

/** The chat opens on the side away from the sidebar. */
export function chatPanelPosition(config: ChromeConfig): 'left' | 'right' {
  return config.mode === 'top' || config.side === 'left' ? 'right' : 'left';
}

export function effectivePanelPosition(panel: PanelState, config: ChromeConfig): PanelPos {
  return panel.kind === 'chat' ? chatPanelPosition(config) : panel.pos;
}
