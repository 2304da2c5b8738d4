import type { ChromeTab, DockApp } from '../../shared/records.ts';
import { prettyUrl } from '../../shared/web-address.ts';

const hostOf = (url: string | undefined) => prettyUrl(url ?? '').split('/')[0];

export const accountName = (name: string | null | undefined): string => name?.trim() || 'Signed in';

export function appName(app: DockApp, firstTab?: ChromeTab): string {
  return app.title || hostOf(app.startUrl) || firstTab?.title || hostOf(firstTab?.url) || 'Site';
}
