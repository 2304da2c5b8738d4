/** Choices that all identities share: the theme and the preferred camera, microphone and speaker. */
import { join } from 'node:path';
import type { Theme } from '../../platform/index.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';

export type ThemeSource = Theme['source'];

export const WINDOW_BG_LIGHT = '#f2f2f4';
export const WINDOW_BG_DARK = '#08070a';
export const windowBackgroundColor = (theme: Theme): string => (theme.dark ? WINDOW_BG_DARK : WINDOW_BG_LIGHT);

export const normalizeThemeSource = (value: unknown): ThemeSource =>
  value === 'light' || value === 'dark' ? value : 'system';

export function loadThemeSource(userData: string): ThemeSource {
  return (
    readJson(join(userData, 'theme-pref.json'), (value) =>
      normalizeThemeSource((value as { themeSource?: unknown }).themeSource),
    ) ?? 'system'
  );
}

/** A failed write costs the choice at the next start, nothing now. */
export function saveThemeSource(userData: string, themeSource: ThemeSource): void {
  try {
    writeJsonAtomic(join(userData, 'theme-pref.json'), { themeSource });
  } catch {
    /* see above */
  }
}

export function themeStatePatch(
  themeSource: ThemeSource,
  dark: boolean,
): { themeSource: ThemeSource; theme: 'dark' | 'light' } {
  return { themeSource, theme: dark ? 'dark' : 'light' };
}

export const mediaPrefsPath = (userData: string): string => join(userData, 'media-prefs.json');

export function loadMediaPrefs(userData: string): Record<string, unknown> {
  return (
    readJson(mediaPrefsPath(userData), (value) =>
      typeof value === 'object' ? (value as Record<string, unknown> | null) : null,
    ) ?? {}
  );
}
