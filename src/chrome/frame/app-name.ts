import type { ChromeTab, DockApp } from '../../shared/records.ts';
import { prettyUrl } from '../ui/omni.ts';

const hostOf = (url: string | undefined) => prettyUrl(url ?? '').split('/')[0];

export function appName(app: DockApp, firstTab?: ChromeTab): string {
  return app.title || hostOf(app.startUrl) || firstTab?.title || hostOf(firstTab?.url) || 'Site';
}
