/** Keeps the chrome page's settings: some belong to one window, the others to all windows of an identity. */
import { join } from 'node:path';
import type { Window } from '../../platform/index.ts';
import { type ChromeConfig, defaultConfig, FRAME_SETTINGS } from '../../shared/chrome-config.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { DEFAULT_LOCAL_ID } from '../identities/index.ts';
import { fields, perWindow, type Shell, type ShellWindowContext, tell } from '../shell/index.ts';

export type ConfigPatch = Partial<ChromeConfig>;
type Name = keyof ChromeConfig;

/** Takes over what the patch has of the declared settings, in the form that each allows. */
export function applyConfigPatch(config: ChromeConfig, patch: Record<string, unknown>): ChromeConfig {
  return { ...config, ...read(patch, () => true) };
}

const read = (patch: Record<string, unknown>, isWanted: (name: Name) => boolean): ConfigPatch =>
  Object.fromEntries(
    (Object.keys(FRAME_SETTINGS) as Name[])
      .filter((name) => patch[name] !== undefined && isWanted(name))
      .map((name) => [name, FRAME_SETTINGS[name].read(patch[name])]),
  );

export const configPath = (shell: Shell, localId?: string): string =>
  join(shell.dataRoot(localId), 'chrome-config.json');

export function loadConfig(shell: Shell, localId?: string): ChromeConfig {
  return (
    readJson(configPath(shell, localId), (value) => applyConfigPatch(defaultConfig, fields(value))) ?? defaultConfig
  );
}

/** The window's own copy, filled on first use from its identity's file. Ads are blocked for all or none, as the default one's says. */
export const windowConfig = perWindow<ChromeConfig>(({ shell, isPrivate, localId }) => {
  const shared = loadConfig(shell);
  if (isPrivate) return { ...defaultConfig, adblock: shared.adblock };
  return localId === DEFAULT_LOCAL_ID ? shared : { ...loadConfig(shell, localId), adblock: shared.adblock };
});

/** Changes the window's configuration, keeps it on disk unless the window is private, and tells everybody concerned. */
export function changeConfig(context: ShellWindowContext, patch: Record<string, unknown>): ChromeConfig {
  const { shell, win, isPrivate, localId } = context;
  const next = applyConfigPatch(windowConfig.of(context), patch);
  windowConfig.set(context, next);
  if (!isPrivate) writeJsonAtomic(configPath(shell, localId), next);
  tell(win, 'vantle:state', { config: next });
  if (!isPrivate) broadcastSharedConfig(shell, patch, win, localId);
  return next;
}

/** Tells the windows of other identities, whose menus would still show the last choice. */
export function shareAdblockChoice(shell: Shell, adblock: boolean): void {
  for (const window of shell.windows.all()) {
    const context = shell.contextOf(window);
    if (!context || windowConfig.of(context).adblock === adblock) continue;
    windowConfig.set(context, { ...windowConfig.of(context), adblock });
    tell(window, 'vantle:state', { sharedConfig: { adblock } });
  }
}

function broadcastSharedConfig(shell: Shell, patch: Record<string, unknown>, sender: Window, localId?: string): void {
  const shared = read(patch, (name) => !('ofWindow' in FRAME_SETTINGS[name]));
  if (Object.keys(shared).length === 0) return;
  for (const window of shell.windows.ofIdentity(localId)) {
    if (window === sender) continue;
    const context = shell.contextOf(window);
    if (context) windowConfig.set(context, applyConfigPatch(windowConfig.of(context), shared));
    tell(window, 'vantle:state', { sharedConfig: shared });
  }
}
