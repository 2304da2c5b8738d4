/** Light or dark: one choice for all identities. A private window's own is forgotten with it. */
import { join } from 'node:path';
import type { Theme } from '../../platform/index.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { type ShellWindowContext, tell } from '../shell/index.ts';

type ThemeSource = Theme['source'];
type ThemePatch = { themeSource: ThemeSource; theme: 'dark' | 'light' };

/** What the chrome page is told of it. */
export const themeState = ({ shell: { platform, userData } }: ShellWindowContext): ThemePatch =>
  patch(loadThemeSource(userData), platform.theme.dark);

export function followTheme(context: ShellWindowContext): void {
  const { shell, win, disposables } = context;
  const { theme } = shell.platform;
  theme.source = loadThemeSource(shell.userData);
  disposables.defer(theme.on('changed', () => tell(win, 'vantle:state', themeState(context))));
}

export function setTheme({ shell, win, isPrivate }: ShellWindowContext, value: unknown): null {
  const { theme } = shell.platform;
  const mode = normalizeThemeSource(value);
  if (!isPrivate) {
    writeJsonAtomic(file(shell.userData), { themeSource: mode }); // before the change, which makes the other windows read it
    theme.source = mode;
  }
  tell(win, 'vantle:state', patch(mode, mode === 'system' ? theme.dark : mode === 'dark'));
  return null;
}

const patch = (themeSource: ThemeSource, dark: boolean): ThemePatch => ({
  themeSource,
  theme: dark ? 'dark' : 'light',
});

const normalizeThemeSource = (value: unknown): ThemeSource =>
  value === 'light' || value === 'dark' ? value : 'system';

const file = (userData: string): string => join(userData, 'theme-pref.json');

const loadThemeSource = (userData: string): ThemeSource =>
  readJson(file(userData), (value) => normalizeThemeSource((value as { themeSource?: unknown }).themeSource)) ??
  'system';
