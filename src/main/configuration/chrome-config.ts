/** Keeps the chrome page's settings: some belong to one window, the others to all windows of an identity. */
import { join } from 'node:path';
import type { Window } from '../../platform/index.ts';
import {
  defaultConfig,
  normalizeConversationId,
  SECTION_MODES,
  WINDOW_LOCAL_CONFIG_FIELDS,
} from '../../shared/chrome-config.ts';
import type { ChromeConfig, SectionMode } from '../../shared/records.ts';
import { normalizeTranslationRules } from '../../shared/translation-rules.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import type { Shell, ShellWindowContext } from '../shell/context.ts';

export type ConfigPatch = Partial<ChromeConfig>;

export function applyConfigPatch(config: ChromeConfig, patch: ConfigPatch): ChromeConfig {
  const id = (key: 'openChatConversationId' | 'topGroup') =>
    normalizeConversationId(Object.hasOwn(patch, key) ? patch[key] : config[key]);
  return {
    ...config,
    ...patch,
    width: clampWidth(patch.width ?? config.width),
    translationRules: normalizeTranslationRules(patch.translationRules ?? config.translationRules),
    collapsedSections: normalizeCollapsed(patch.collapsedSections ?? config.collapsedSections),
    sectionModes: normalizeSectionModes(patch.sectionModes ?? config.sectionModes),
    openChatConversationId: id('openChatConversationId'),
    topGroup: id('topGroup'),
  };
}

export function sharedConfigPatch(patch: ConfigPatch): ConfigPatch {
  const local: readonly string[] = WINDOW_LOCAL_CONFIG_FIELDS;
  return Object.fromEntries(Object.entries(patch).filter(([key]) => !local.includes(key)));
}

export const configPath = (shell: Shell, localId?: string): string =>
  join(shell.dataRoot(localId), 'chrome-config.json');

export function loadConfig(shell: Shell, localId?: string): ChromeConfig {
  return (
    readJson(configPath(shell, localId), (value) => applyConfigPatch(defaultConfig, usable(asRecord(value)))) ??
    defaultConfig
  );
}

/** The window's own copy, filled on first use from its identity's file. */
export function configForShell(context: ShellWindowContext): ChromeConfig {
  const { shell, isPrivate, localId } = context;
  return (context.config ??= isPrivate ? defaultConfig : loadConfig(shell, localId));
}

/** Changes the window's configuration, keeps it on disk unless the window is private, and tells everybody concerned. */
export function changeConfig(context: ShellWindowContext, patch: ConfigPatch): ChromeConfig {
  const { shell, win, isPrivate, localId } = context;
  const next = applyConfigPatch(configForShell(context), patch);
  context.config = next;
  if (!isPrivate) writeJsonAtomic(configPath(shell, localId), next);
  win.contents.send('vantle:state', { config: next });
  if (!isPrivate) broadcastSharedConfig(shell, patch, win, localId);
  return next;
}

export function broadcastSharedConfig(shell: Shell, patch: ConfigPatch, sender: Window, localId?: string): void {
  const shared = sharedConfigPatch(patch);
  if (Object.keys(shared).length === 0) return;
  for (const window of shell.windows.ofIdentity(localId)) {
    if (window === sender) continue;
    const context = shell.contextOf(window);
    if (context?.config) context.config = applyConfigPatch(context.config, shared);
    window.contents.send('vantle:state', { sharedConfig: shared });
  }
}

export function normalizeCollapsed(value: unknown): string[] {
  return Array.isArray(value)
    ? [...new Set(value.filter((key): key is string => typeof key === 'string' && key !== ''))]
    : [];
}

export function normalizeSectionModes(value: unknown): Record<string, SectionMode> {
  const kept = Object.entries(asRecord(value)).filter(
    ([key, mode]) => key && SECTION_MODES.includes(mode as SectionMode),
  );
  return Object.fromEntries(kept) as Record<string, SectionMode>;
}

const CHOICES: Record<string, readonly unknown[]> = {
  side: ['left', 'right'],
  mode: ['full', 'min', 'top'],
  autohide: [true, false],
  metrics: [true, false],
  adblock: [true, false],
};

/** A file with another value here would leave the window without its sidebar, and so without a way to mend it. */
const usable = (stored: Record<string, unknown>): ConfigPatch =>
  Object.fromEntries(
    Object.entries(stored).filter(([key, value]) => !Object.hasOwn(CHOICES, key) || CHOICES[key]!.includes(value)),
  );

const clampWidth = (value: unknown) =>
  Number.isFinite(value) ? Math.min(560, Math.max(220, value as number)) : defaultConfig.width;
const asRecord = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
