import { isTrustedOrigin } from '../../shared/settings.ts';
import type { Identity } from '../identities/index.ts';
import type { Shell } from './context.ts';

/** What `QuibNative.subscribe` and the listeners of `electronAPI` hear. */
export const APP_EVENT = 'quibNative:event';

/** Tells the pages of the user's own apps in this account, or those of one app. */
export function tellApps({ settings }: Shell, { session }: Identity, event: string, data: unknown, origin?: string) {
  for (const page of session.contents()) {
    const url = URL.parse(page.url);
    const to = origin ?? url?.origin;
    if (to && isTrustedOrigin(to, settings)) page.sendToOrigin(to, APP_EVENT, { event, data });
  }
}
