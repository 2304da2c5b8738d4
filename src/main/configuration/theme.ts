/** Light or dark: one choice for all identities. A private window's own is forgotten with it. */
import { join } from 'node:path';
import type { Theme } from '../../platform/index.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { perIdentity, type ShellWindowContext, tell } from '../shell/index.ts';

type ThemeSource = Theme['source'];
type ThemePatch = { themeSource: ThemeSource; theme: 'dark' | 'light' };

/** The theme chosen in a private session. */
const chosenOf = perIdentity((): { source: ThemeSource | null } => ({ source: null }));

/** The theme as sent to the chrome page. */
export function themeState({ shell: { platform, userData }, identity }: ShellWindowContext): ThemePatch {
  const source = chosenOf.known(identity)?.source ?? loadThemeSource(userData);
  return {
    themeSource: source,
    theme: (source === 'system' ? platform.theme.dark : source === 'dark') ? 'dark' : 'light',
  };
}

export function followTheme(context: ShellWindowContext): void {
  const { shell, win, disposables } = context;
  const { theme } = shell.platform;
  theme.source = loadThemeSource(shell.userData);
  disposables.defer(theme.on('changed', () => tell(win, 'vantle:state', themeState(context))));
}

export function setTheme(context: ShellWindowContext, value: unknown): null {
  const { shell, isPrivate, identity } = context;
  const mode = normalizeThemeSource(value);
  if (isPrivate) {
    chosenOf.of(shell, identity).source = mode;
    identity.session.theme = mode === 'system' ? null : mode;
  } else {
    writeJsonAtomic(file(shell.userData), { themeSource: mode }); // written first, since the change makes the other windows read it
    shell.platform.theme.source = mode;
  }
  for (const window of shell.windows.ofIdentity(identity.id)) tell(window, 'vantle:state', themeState(context));
  return null;
}

const normalizeThemeSource = (value: unknown): ThemeSource =>
  value === 'light' || value === 'dark' ? value : 'system';

const file = (userData: string): string => join(userData, 'theme-pref.json');

const loadThemeSource = (userData: string): ThemeSource =>
  readJson(file(userData), (value) => normalizeThemeSource((value as { themeSource?: unknown }).themeSource)) ??
  'system';
