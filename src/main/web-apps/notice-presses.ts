/** Handles clicks on an app's notification, even if the page that showed it is gone. */
import type { NoticePress } from '../../shared/calls/apps/desktop.ts';
import type { Caller } from '../calls/index.ts';
import { showSite } from '../notices/index.ts';
import { APP_EVENT, type AppTopics, bringToFront, perShell, type Shell } from '../shell/index.ts';
import { windowOf } from './window-calls.ts';

const EVENT = 'push.notificationClick';
/** How long a click waits for a new page, which can only receive it after loading. */
const LOADING_MS = 60_000;

/** Clicks that are waiting for the next page of a site. */
const waiting = perShell(() => new Map<string, NoticePress>());
const siteOf = ({ identity, origin }: Caller): string => `${identity.id} ${origin}`;

/** Tells the page that showed the notification. If it is gone, tells another page of the app, or a new one. */
export function pressed(shell: Shell, caller: Caller, press: NoticePress): void {
  const { identity, origin } = caller;
  if (isThere(caller)) {
    if (press.action === undefined) comeToFront(shell, caller);
    return caller.tell(EVENT, press);
  }
  const page = showSite(shell, identity, origin, URL.parse(press.data.url, origin)?.href);
  if (page) return page.sendToOrigin(origin, APP_EVENT, { event: EVENT, data: press });
  if (press.action === undefined) return; // a new page opens at the notification's address, so it needs no event
  const site = siteOf(caller);
  waiting.of(shell).set(site, press);
  setTimeout(() => {
    if (waiting.of(shell).get(site) === press) waiting.of(shell).delete(site);
  }, LOADING_MS).unref();
}

export const noticeTopics: AppTopics = {
  [EVENT](caller, _key, tell, shell) {
    const press = waiting.of(shell).get(siteOf(caller));
    if (!press) return;
    waiting.of(shell).delete(siteOf(caller));
    void tell(press);
  },
};

function comeToFront(shell: Shell, caller: Caller): void {
  const window = windowOf(shell, caller);
  if (!window) return;
  bringToFront(window, shell.env);
  if (caller.kind === 'page' && !caller.page.destroyed) caller.page.show();
}

/** Whether the page that showed the notification still exists. It may have been closed, or show another site by now. */
const isThere = (caller: Caller): boolean =>
  caller.kind !== 'page' || (!caller.page.destroyed && URL.parse(caller.page.url)?.origin === caller.origin);
