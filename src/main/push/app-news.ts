/** Messages from the user's own apps, and from sites without a worker to show them. */
import type { Contents } from '../../platform/index.ts';
import type { PushFrame } from '../../shared/push.ts';
import { ulog } from '../base/ulog.ts';
import type { Identity } from '../identities/index.ts';
import { comeToFront, openPage, showNews } from '../notices/index.ts';
import { type Shell, tell, tellApps } from '../shell/index.ts';

export class AppNews {
  readonly #identity: Identity;
  readonly #shell: Shell;
  /** By the pages that they open: stops waiting for the user to come there. */
  readonly #unseen = new Map<string, () => void>();

  constructor(identity: Identity, shell: Shell) {
    this.#identity = identity;
    this.#shell = shell;
  }

  /** Shows a message. A path in it is relative to `origin`. */
  tell(frame: PushFrame, origin: string): void {
    const [shell, identity] = [this.#shell, this.#identity];
    const text = (value: unknown) => (typeof value === 'string' ? value : '');
    const url = pageOf(text(frame.uri) || text((frame as { path?: unknown }).path), origin);
    const data = { ...record(frame.data), ...(url && { uri: url }) };
    badge(shell, identity, url || origin);
    if (url && isSeen(identity, (page) => page.url === url)) return; // the user is already on the page that it would open
    const from = text(frame.appName) || text((frame as { app?: unknown }).app) || new URL(origin).host;
    const [title, body] = [text(frame.title), text(frame.body)];
    // The service's own apps are identified by name, a site by its own title.
    const isSite = frame.endpoint !== undefined;
    const shown = showNews(shell, identity, {
      from,
      title: isSite ? title : from,
      body: isSite ? body : [title !== from && title, body].filter(Boolean).join('\n'),
      // Several messages in a row share one notification, which shows the last.
      group: isSite || !url ? undefined : `${from} ${title} ${url}`,
      buttons: buttonsOf(frame.buttons),
      clicked(button) {
        if (button === null && url) return openPage(shell, identity, url);
        tellApps(shell, identity, 'push.notificationClick', { ...(button !== null && { action: button }), data });
        comeToFront(shell, identity);
      },
    });
    shown.then(
      (close) => {
        if (!url) return;
        this.#unseen.get(url)?.();
        this.#unseen.set(url, onceSeen(shell, identity, url, close));
      },
      (error) => ulog('push', 'not shown', { error: String(error) }, 'error'),
    );
  }
}

/** Whether the user is looking at a matching page. */
export const isSeen = ({ session }: Identity, matches: (page: Contents) => boolean): boolean =>
  session.contents().some((page) => page.shown && page.window?.focused && matches(page));

/** Calls `act` as soon as the user is on this page, in whatever way. The returned function stops waiting. */
function onceSeen({ platform }: Shell, identity: Identity, url: string, act: () => void): () => void {
  const stops = new DisposableStack();
  const look = () => {
    if (!isSeen(identity, (page) => page.url === url)) return;
    stops.dispose();
    act();
  };
  const follow = (page: Contents) => {
    if (page.session !== identity.session) return;
    for (const event of ['shown', 'committed'] as const) stops.defer(page.on(event, look));
  };
  for (const page of identity.session.contents()) follow(page);
  stops.defer(platform.contents.on('created', follow));
  stops.defer(platform.windows.on('focus-changed', look));
  look();
  return () => stops.dispose();
}

/** Shows a badge on the site's app or tab. */
export function badge(shell: Shell, { id }: Identity, uri: string): void {
  const window = shell.windows.primary(id);
  if (window) void tell(window, 'vantle:push', { uri });
}

/** The page that a sender wants to open: a web address, or a path on its own site. Otherwise "". */
export function pageOf(address: string, origin: string): string {
  const url = address && URL.parse(address, `${origin}/`);
  return url && /^https?:$/.test(url.protocol) ? url.href : '';
}

const record = (value: unknown): object => (typeof value === 'object' && value !== null ? value : {});

/** Parses the buttons of a message, sent as a list or as JSON. */
function buttonsOf(sent: unknown): { id: string; label: string }[] {
  let list = sent;
  try {
    if (typeof sent === 'string') list = JSON.parse(sent);
  } catch {
    return [];
  }
  if (!Array.isArray(list)) return [];
  return list
    .filter((button) => typeof button?.title === 'string' && button.title)
    .map(({ id, title }, index) => ({ id: String(id ?? index), label: title }));
}
