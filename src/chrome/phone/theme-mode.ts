/** The themes that the phone's menu offers. */
export const THEME_MODES = [
  { id: 'system', label: 'Auto', command: 'theme-system' },
  { id: 'light', label: 'Light', command: 'theme-light' },
  { id: 'dark', label: 'Dark', command: 'theme-dark' },
] as const;
export type ThemeMode = (typeof THEME_MODES)[number]['id'];

/** Where the menu remembers the chosen mode: the app stores the mode, but reports only the resulting theme. */
export const THEME_MODE_HINT_KEY = 'quib.themeMode';

export function readThemeModeHint(): ThemeMode {
  try {
    const kept = localStorage.getItem(THEME_MODE_HINT_KEY);
    return kept === 'light' || kept === 'dark' ? kept : 'system';
  } catch {
    return 'system';
  }
}

export function writeThemeModeHint(mode: ThemeMode): void {
  try {
    localStorage.setItem(THEME_MODE_HINT_KEY, mode);
  } catch {}
}
