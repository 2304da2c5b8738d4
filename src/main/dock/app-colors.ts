/** Stores the colors that a web app names in its manifest, so that its cover has them before its page is there. */
import { isInScope } from '../../shared/web-address.ts';
import type { ShellWindowContext } from '../shell/index.ts';
import { dockScopeFor } from './docks.ts';
import type { AppColors } from './splash.ts';

const KEYS = [
  'themeColor',
  'backgroundColor',
  'themeColorDark',
  'backgroundColorDark',
  'foregroundColor',
  'foregroundColorDark',
] as const;

export function rememberAppColors(context: ShellWindowContext, url: string, manifest: AppColors): void {
  const { store, current } = dockScopeFor(context);
  const app = current.apps.find(({ scope, startUrl }) => {
    const home = scope || startUrl;
    return home !== undefined && home !== '' && isInScope(url, home);
  });
  const stored = app && store?.getApp(app.id);
  if (!stored || KEYS.every((key) => (stored[key] ?? '') === (manifest[key] ?? ''))) return;
  store?.setAppContent(stored.appId, Object.fromEntries(KEYS.map((key) => [key, manifest[key] ?? ''])));
}
