/** Keeps the chrome page's settings. `Whose` says where each of them is kept. */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { type ChromeConfig, defaultConfig, FRAME_SETTINGS, type Whose } from '../../shared/chrome-config.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { fields, perWindow, type Shell, type ShellWindowContext, tell } from '../shell/index.ts';

export type ConfigPatch = Partial<ChromeConfig>;
type Name = keyof ChromeConfig;

/** Applies the declared settings in the patch, each normalized to its allowed form. */
export function applyConfigPatch(config: ChromeConfig, patch: Record<string, unknown>): ChromeConfig {
  return { ...config, ...read(patch, () => true) };
}

const read = (patch: Record<string, unknown>, isWanted: (name: Name) => boolean): ConfigPatch =>
  Object.fromEntries(
    (Object.keys(FRAME_SETTINGS) as Name[])
      .filter((name) => patch[name] !== undefined && isWanted(name))
      .map((name) => [name, FRAME_SETTINGS[name].read(patch[name])]),
  );

const isOf = (whose: Whose) => (name: Name) => FRAME_SETTINGS[name].of === whose;

export const configPath = (shell: Shell, localId?: string): string =>
  join(shell.dataRoot(localId), 'chrome-config.json');

export function loadConfig(shell: Shell, localId?: string): ChromeConfig {
  return (
    readJson(configPath(shell, localId), (value) => applyConfigPatch(defaultConfig, fields(value))) ?? defaultConfig
  );
}

/** The window's own copy, filled on first use. */
export const windowConfig = perWindow<ChromeConfig>(({ shell, isPrivate, localId }) => ({
  ...(isPrivate ? defaultConfig : loadConfig(shell, localId)),
  ...read(loadConfig(shell), isOf('browser')),
}));

/** Changes the window's configuration, saves each setting where it belongs, and notifies every affected window once. */
export function changeConfig(context: ShellWindowContext, patch: Record<string, unknown>): ChromeConfig {
  const { shell, win, isPrivate, localId } = context;
  const next = applyConfigPatch(windowConfig.of(context), patch);
  windowConfig.set(context, next);
  if (!isPrivate) writeJsonAtomic(configPath(shell, localId), next);
  tell(win, 'vantle:state', { config: next });

  const ofBrowser = shell.env.QUIB_ADBLOCK === '0' ? {} : read(patch, isOf('browser')); // ad blocking is off for this run only
  if (Object.keys(ofBrowser).length > 0) writeJsonAtomic(configPath(shell), { ...loadConfig(shell), ...ofBrowser });
  const ofAccount = isPrivate ? {} : read(patch, isOf('account'));
  const siblings = shell.windows.ofIdentity(localId);
  for (const window of shell.windows.all()) {
    const other = shell.contextOf(window);
    const shared = siblings.includes(window) ? { ...ofAccount, ...ofBrowser } : ofBrowser;
    if (window === win || !other || !differs(windowConfig.of(other), shared)) continue;
    windowConfig.set(other, { ...windowConfig.of(other), ...shared });
    tell(window, 'vantle:state', { sharedConfig: shared });
  }
  return next;
}

const differs = (config: ChromeConfig, patch: ConfigPatch): boolean =>
  (Object.keys(patch) as Name[]).some((name) => !isDeepStrictEqual(config[name], patch[name]));
