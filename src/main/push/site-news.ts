/**
 * Messages of sites with a worker. It is woken, hears what the site wrote and makes the notice itself; what it does not say is shown as
 * it came. A click on its notice is the worker's as well.
 */
import type { PushFrame } from '../../shared/push.ts';
import { shortSiteName } from '../../shared/site-name.ts';
import type { WorkerEvent, WorkerNote, WorkerWish } from '../../shared/site-worker.ts';
import { ulog } from '../base/ulog.ts';
import type { Identity } from '../identities/index.ts';
import { openPage, showNews, showSite } from '../notices/index.ts';
import type { Shell } from '../shell/index.ts';
import { badge, pageOf } from './app-news.ts';
import type { Subscription } from './subscriptions.ts';

/** Of one event, however often a worker asks. */
const MOST_NOTES = 10;

type Shown = { note: WorkerNote; close(): void };

export class SiteNews {
  readonly #identity: Identity;
  readonly #shell: Shell;
  readonly #unsubscribe: (subscription: Subscription) => void;
  /** By the worker's address. */
  readonly #shown = new Map<string, Map<string, Shown>>();
  /** A worker gets one event after another, in the order in which they came. */
  readonly #turns = new Map<string, Promise<unknown>>();

  constructor(identity: Identity, shell: Shell, unsubscribe: (subscription: Subscription) => void) {
    this.#identity = identity;
    this.#shell = shell;
    this.#unsubscribe = unsubscribe;
  }

  tell(subscription: Subscription, frame: PushFrame): void {
    const { origin } = subscription;
    const url = pageOf(frame.uri ?? '', origin) || `${origin}/`;
    badge(this.#shell, this.#identity, url);
    this.#wake(subscription, { push: frame.payload || null }, ({ isTaken, shown }) => {
      if (shown > 0 || (isTaken && (this.#isSeen(origin) || !(frame.title || frame.body)))) return;
      void showNews(this.#shell, this.#identity, {
        from: shortSiteName(origin),
        title: frame.title ?? '',
        body: frame.body ?? '',
        clicked: () => openPage(this.#shell, this.#identity, url),
      }).catch(notShown);
    });
  }

  #wake(
    subscription: Subscription,
    event: WorkerEvent,
    done: (outcome: { isTaken: boolean; shown: number; hasLed: boolean }) => void,
  ): void {
    const { scope } = subscription;
    const outcome = { isTaken: false, shown: 0, hasLed: false };
    const wished = (wish: WorkerWish) => {
      if ('unsubscribe' in wish) return this.#unsubscribe(subscription);
      if ('hide' in wish) return this.#shownBy(scope).get(wish.hide)?.close();
      if ('show' in wish) {
        if (++outcome.shown <= MOST_NOTES) this.#show(subscription, wish.show);
        return;
      }
      if (!('click' in event)) return;
      outcome.hasLed = true;
      if ('open' in wish) openPage(this.#shell, this.#identity, wish.open);
      else showSite(this.#shell, this.#identity, subscription.origin, wish.focus);
    };
    const turn = async () => {
      const notes = [...this.#shownBy(scope).values()].map(({ note }) => note);
      const { session, closed } = this.#identity;
      if (closed.aborted) return;
      try {
        outcome.isTaken = await session.wakeWorker(scope, { event, notes, subscription }, wished);
      } catch (error) {
        ulog('push', `the worker of ${new URL(scope).host} failed`, { error: String(error) }, 'warn');
      }
      done(outcome);
    };
    const mine = (this.#turns.get(scope) ?? Promise.resolve()).then(turn);
    this.#turns.set(scope, mine);
    void mine.finally(() => {
      if (this.#turns.get(scope) === mine) this.#turns.delete(scope);
    });
  }

  #show(subscription: Subscription, note: WorkerNote): void {
    const shown = this.#shownBy(subscription.scope);
    for (const other of [...shown.values()]) if (note.tag && other.note.tag === note.tag) other.close();
    const entry: Shown = { note, close: () => void shown.delete(note.id) };
    shown.set(note.id, entry);
    const click = (action: string) =>
      this.#wake(subscription, { click: note, action }, ({ hasLed }) => {
        shown.delete(note.id);
        if (!hasLed && !action) showSite(this.#shell, this.#identity, subscription.origin);
      });
    void showNews(this.#shell, this.#identity, {
      from: shortSiteName(subscription.origin),
      title: note.title,
      body: note.body,
      silent: note.silent,
      buttons: note.actions.map(({ action, title }) => ({ id: action, label: title })),
      clicked: (button) => click(button ?? ''),
      closed: () => void shown.delete(note.id),
    }).then((close) => {
      if (!shown.has(note.id)) return close(); // taken back meanwhile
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

  /** Somebody looks at one of its pages, which tells the news itself. */
  #isSeen(origin: string): boolean {
    return this.#identity.session
      .contents()
      .some(({ url, shown, window }) => shown && window?.focused && URL.parse(url)?.origin === origin);
  }
}

const notShown = (error: unknown) => ulog('push', 'not shown', { error: String(error) }, 'error');
