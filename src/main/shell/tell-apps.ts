import { isTrustedOrigin } from '../../shared/settings.ts';
import type { Identity } from '../identities/index.ts';
import type { Shell } from './context.ts';

/** What `QuibNative.subscribe` and listeners of `electronAPI` receive. */
export const APP_EVENT = 'quibNative:event';

/** Sends an event to the user's own apps in this account, or to one of them. */
export function tellApps({ settings }: Shell, { session }: Identity, event: string, data: unknown, origin?: string) {
  for (const page of session.contents()) {
    const url = URL.parse(page.url);
    const to = origin ?? url?.origin;
    if (to && isTrustedOrigin(to, settings)) page.sendToOrigin(to, APP_EVENT, { event, data });
  }
}
