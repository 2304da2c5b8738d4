/**
 * Messages from sites with a worker. The worker is woken, receives what the site wrote, and creates the notification itself. If it shows
 * nothing, the message is shown as it came. A click on the notification goes to the worker too.
 */
import type { PushFrame } from '../../shared/push.ts';
import { shortSiteName } from '../../shared/site-name.ts';
import type { WorkerEvent, WorkerNote, WorkerWish } from '../../shared/site-worker.ts';
import { ulog } from '../base/ulog.ts';
import type { Identity } from '../identities/index.ts';
import { openPage, showNews, showSite } from '../notices/index.ts';
import { fields, type Shell } from '../shell/index.ts';
import { badge, isSeen, pageOf } from './app-news.ts';
import type { Subscription } from './subscriptions.ts';

/** The most notifications per event, however many a worker requests. */
const MOST_NOTES = 10;

/** Identifies a worker by its scope. */
export type Site = { origin: string; scope: string };
type SiteSubscriptions = {
  of(site: Site): Subscription | null;
  end(site: Site): void;
  /** Whether the user lets the site show notifications. */
  mayTell(origin: string): boolean;
};
type Shown = { note: WorkerNote; close(): void };

export class SiteNews {
  readonly #identity: Identity;
  readonly #shell: Shell;
  readonly #subscriptions: SiteSubscriptions;
  /** The notifications currently shown, by worker scope. */
  readonly #shown = new Map<string, Map<string, Shown>>();

  constructor(identity: Identity, shell: Shell, subscriptions: SiteSubscriptions) {
    this.#identity = identity;
    this.#shell = shell;
    this.#subscriptions = subscriptions;
  }

  tell(site: Site, frame: PushFrame): void {
    const { origin } = site;
    const url = pageOf(frame.uri ?? '', origin) || `${origin}/`;
    badge(this.#shell, this.#identity, url);
    void this.#wake(site, { push: frame.payload || null }, ({ isTaken, shown }) => {
      if (shown > 0 || (isTaken && (this.#isSeen(origin) || !(frame.title || frame.body)))) return;
      void showNews(this.#shell, this.#identity, {
        from: shortSiteName(origin),
        title: frame.title ?? '',
        body: frame.body ?? '',
        clicked: () => openPage(this.#shell, this.#identity, url),
      }).catch(notShown);
    });
  }

  /** Wakes the worker without a push, so that it can show its own notifications, for example after a message from its page. */
  async prepare(site: Site): Promise<void> {
    await this.#identity.session.wakeWorker(site.scope, this.#orderFor(site, null), (wish) => this.#wished(site, wish));
  }

  async #wake(
    site: Site,
    event: WorkerEvent,
    done: (outcome: { isTaken: boolean; shown: number; hasLed: boolean }) => void,
  ): Promise<void> {
    const { scope } = site;
    const outcome = { isTaken: false, shown: 0, hasLed: false };
    const wished = (wish: WorkerWish) => {
      if ('show' in wish && ++outcome.shown > MOST_NOTES) return;
      if ('open' in wish || 'focus' in wish) outcome.hasLed = true;
      this.#wished(site, wish);
    };
    const { session, closed } = this.#identity;
    if (closed.aborted) return;
    try {
      outcome.isTaken = await session.wakeWorker(scope, this.#orderFor(site, event), wished);
    } catch (error) {
      ulog('push', `the worker of ${new URL(scope).host} failed`, { error: String(error) }, 'warn');
    }
    done(outcome);
  }

  #orderFor(site: Site, event: WorkerEvent | null) {
    return () => ({ event, notes: this.notesOf(site), subscription: this.#subscriptions.of(site) });
  }

  #wished(site: Site, wish: WorkerWish): void {
    if ('unsubscribe' in wish) this.#subscriptions.end(site);
    else if ('hide' in wish) this.hide(site, wish.hide);
    else if ('open' in wish) openPage(this.#shell, this.#identity, String(wish.open));
    else if ('focus' in wish) showSite(this.#shell, this.#identity, site.origin, String(wish.focus));
    else if (this.#subscriptions.mayTell(site.origin)) this.show(site, wish.show);
  }

  notesOf({ scope }: Site): WorkerNote[] {
    return [...this.#shownBy(scope).values()].map(({ note }) => note);
  }

  hide({ scope }: Site, id: unknown): void {
    this.#shownBy(scope).get(String(id))?.close();
  }

  /** Shows a notification from a worker or a page. Both may be untrusted. */
  show(site: Site, given: unknown): void {
    const note = readNote(given);
    const shown = this.#shownBy(site.scope);
    for (const { note: other } of [...shown.values()]) if (note.tag && other.tag === note.tag) shown.delete(other.id);
    const entry: Shown = { note, close: () => void shown.delete(note.id) };
    shown.set(note.id, entry);
    const click = (action: string) =>
      void this.#wake(site, { click: note, action }, ({ hasLed }) => {
        shown.delete(note.id);
        if (!hasLed && !action) showSite(this.#shell, this.#identity, site.origin);
      });
    void showNews(this.#shell, this.#identity, {
      from: shortSiteName(site.origin),
      title: note.title,
      body: note.body,
      silent: note.silent,
      stays: note.requireInteraction,
      group: note.tag && `${site.scope} ${note.tag}`,
      buttons: note.actions.map(({ action, title }) => ({ id: action, label: title })),
      clicked: (button) => click(button ?? ''),
      closed: () => void shown.delete(note.id),
    }).then((close) => {
      if (!shown.has(note.id)) return close(); // the notification was closed meanwhile
      entry.close = () => {
        shown.delete(note.id);
        close();
      };
    }, notShown);
  }

  #shownBy(scope: string): Map<string, Shown> {
    const shown = this.#shown.get(scope) ?? new Map<string, Shown>();
    this.#shown.set(scope, shown);
    return shown;
  }

  /** Whether the user is looking at one of the site's pages, which shows the news itself. */
  #isSeen(origin: string): boolean {
    return isSeen(this.#identity, ({ url }) => URL.parse(url)?.origin === origin);
  }
}

function readNote(given: unknown): WorkerNote {
  const { id, title, body, tag, silent, requireInteraction, actions, data } = fields(given);
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  return {
    id: text(id),
    title: text(title),
    body: text(body),
    tag: text(tag),
    silent: silent === true,
    requireInteraction: requireInteraction === true,
    actions: (Array.isArray(actions) ? actions : []).map((one) => ({
      action: text(one?.action),
      title: text(one?.title),
    })),
    data,
  };
}

const notShown = (error: unknown) => ulog('push', 'not shown', { error: String(error) }, 'error');
