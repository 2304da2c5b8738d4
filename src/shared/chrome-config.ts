/** The settings of the frame, declared once, and questions about them. The main process keeps them. */
import type { PanelPos, PanelState, SectionMode, SidebarMode, SidebarSide } from './records.ts';
import { normalizeTranslationRules } from './translation-rules.ts';

/** One setting of the frame: its initial value, and a function that sanitizes values from files or pages. */
type Setting<Value> = {
  first: Value;
  read(value: unknown): Value;
  of: Whose;
};

/**
 * Determines which windows are told of a change, and which file stores it. "window" settings apply to that window only, and the account's
 * file has the last value for new windows; "account" settings are the same in all its windows and stored in its file; "browser" settings
 * are the same everywhere and stored in the first account's file. Private windows save only "browser" settings.
 */
export type Whose = 'window' | 'account' | 'browser';

/**
 * A setting with a few possible values. Any other value from a file would leave the window without its sidebar, and so without a way to fix
 * it.
 */
const oneOf = <Value>(of: Whose, first: Value, ...others: Value[]): Setting<Value> => ({
  first,
  read: (value) => (others.includes(value as Value) ? (value as Value) : first),
  of,
});

/** Every setting of the frame. Anything else is neither stored nor sent. */
export const FRAME_SETTINGS = {
  side: oneOf<SidebarSide>('window', 'left', 'right'),
  autohide: oneOf('window', false, true),
  width: {
    first: 300,
    read: (value) => (Number.isFinite(value) ? Math.min(560, Math.max(220, value as number)) : 300),
    of: 'window',
  },
  mode: oneOf<SidebarMode>('window', 'full', 'min', 'top'),
  metrics: oneOf('account', false, true),
  adblock: oneOf('browser', true, false),
  translationRules: { first: normalizeTranslationRules(null), read: normalizeTranslationRules, of: 'account' },
  collapsedSections: { first: [] as string[], read: texts, of: 'account' },
  sectionModes: { first: {} as Record<string, SectionMode>, read: sectionModes, of: 'account' },
  openChatConversationId: { first: null as string | null, read: normalizeConversationId, of: 'account' },
  topGroup: { first: null as string | null, read: normalizeConversationId, of: 'window' },
} satisfies Record<string, Setting<unknown>>;

type Settings = typeof FRAME_SETTINGS;
export type ChromeConfig = { [Name in keyof Settings]: Settings[Name]['first'] };

export const defaultConfig = Object.fromEntries(
  Object.entries(FRAME_SETTINGS).map(([name, { first }]) => [name, first]),
) as ChromeConfig;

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

function texts(value: unknown): string[] {
  const list = Array.isArray(value)
    ? value.filter((entry): entry is string => typeof entry === 'string' && !!entry)
    : [];
  return [...new Set(list)];
}

function sectionModes(value: unknown): Record<string, SectionMode> {
  const modes = typeof value === 'object' && value !== null && !Array.isArray(value) ? Object.entries(value) : [];
  return Object.fromEntries(modes.filter(([key, mode]) => key && SECTION_MODES.includes(mode)));
}

export function normalizeConversationId(value: unknown): string | null {
  return typeof value === 'string' ? value.trim().slice(0, 160) || null : null;
}

/** This function and the next one return the same record if nothing changes, so that callers can skip the write. */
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

/** A floating sidebar covers part of the page instead of taking up space next to it. */
export const isSidebarFloating = (state: FrameState): boolean => state.config.autohide || state.ui.fullscreen;

export function effectiveSide(state: FrameState): SidebarSide {
  return (isSidebarFloating(state) && state.ui.revealSide) || state.config.side;
}

/** The page extends to the window's edges, with no inset from the frame. */
export const isChromeFlush = (state: FrameState): boolean => isSidebarFloating(state) || state.fullscreenTabId !== null;

/** The chat opens on the side opposite the sidebar. */
export function chatPanelPosition(config: ChromeConfig): 'left' | 'right' {
  return config.mode === 'top' || config.side === 'left' ? 'right' : 'left';
}

export function effectivePanelPosition(panel: PanelState, config: ChromeConfig): PanelPos {
  return panel.kind === 'chat' ? chatPanelPosition(config) : panel.pos;
}
