/**
 * Runs in a site's service worker, with each event that the worker is given. The engine has neither push messages nor notifications for
 * workers here, and does not let them open or show a page during an event that we create. The replacements are laid into the worker with
 * the first event, and serve everything it does from then on, including on its own.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';
import type { WorkerEvent, WorkerNote, WorkerWish } from '../../shared/site-worker.ts';
import { subscriptionOf } from '../subscription.ts';
import { noteFrom, noticeOf } from '../worker-notes.ts';

type Waiting = Event & { waitUntil(work: unknown): void };
type Client = { url: string };
type WorkerScope = typeof globalThis & {
  registration: ServiceWorkerRegistration;
  clients: object;
  PushEvent: new (name: string, init?: { data?: BufferSource }) => Waiting;
  ExtendableEvent: new (name: string) => Waiting;
  WindowClient: { prototype: object };
  Notification: { prototype: object };
};
/** The main process's state, as of the last event. */
type Known = {
  wish(one: WorkerWish): void;
  shown: Map<string, WorkerNote>;
  subscription: PushSubscription | null;
  /** Clicks that the worker is still handling: only then may it open or focus a page. */
  clicks: number;
};

const scope = globalThis as WorkerScope;
const put = (target: object, name: string, value: unknown) =>
  Object.defineProperty(target, name, { value, writable: true, configurable: true });

const run: PageScripts['site-worker'] = async ({ way, event, notes, subscription }) => {
  // At first, this name holds the connection to the main process; after the first event, the state built from it.
  const found = (scope as unknown as Record<string, Known | ((text: string) => void)>)[way]!;
  const known = typeof found === 'function' ? standIn(found) : found;
  put(scope, way, known);
  known.shown = new Map(notes.map((note) => [note.id, note]));
  known.subscription =
    subscription &&
    subscriptionOf(subscription, async () => {
      known.subscription = null;
      known.wish({ unsubscribe: true });
      return true;
    });
  if (!event) return;
  const isClick = 'click' in event;
  if (isClick) known.clicks++;
  const happening = makeEvent(event, known);
  const waits: unknown[] = [];
  happening.waitUntil = (work) => void waits.push(work);
  scope.dispatchEvent(happening);
  for (let done = 0; done < waits.length; ) done = (await Promise.allSettled(waits)).length;
  if (isClick) known.clicks--;
};
export default run;

function standIn(say: (text: string) => void): Known {
  const known: Known = { wish: (one) => say(JSON.stringify(one)), shown: new Map(), subscription: null, clicks: 0 };
  put(scope.Notification, 'permission', 'granted');
  const registration = Object.getPrototypeOf(scope.registration);
  put(registration, 'showNotification', async (...[title, options]: Parameters<typeof noteFrom>) => {
    const note = noteFrom(title, options);
    if (note.tag) for (const [id, other] of known.shown) if (other.tag === note.tag) known.shown.delete(id);
    known.shown.set(note.id, note);
    known.wish({ show: note });
  });
  put(registration, 'getNotifications', async ({ tag = '' } = {}) =>
    [...known.shown.values()].filter((note) => !tag || note.tag === tag).map((note) => made(note, known)),
  );
  const pushes = Object.getPrototypeOf(scope.registration.pushManager);
  put(pushes, 'getSubscription', async () => known.subscription);
  put(pushes, 'subscribe', async () => {
    if (known.subscription) return known.subscription;
    throw new DOMException('Subscribe in a page.', 'NotAllowedError');
  });
  const needsClick = () => {
    if (known.clicks === 0) throw new DOMException('Not allowed without a click.', 'InvalidAccessError');
  };
  put(Object.getPrototypeOf(scope.clients), 'openWindow', async (url: string) => {
    needsClick();
    known.wish({ open: new URL(url, location.href).href });
    return null; // as the engine does for another site's page
  });
  put(scope.WindowClient.prototype, 'focus', async function focus(this: Client) {
    needsClick();
    known.wish({ focus: this.url });
    return this;
  });
  return known;
}

const made = (note: WorkerNote, known: Known) =>
  noticeOf(note, () => {
    known.shown.delete(note.id);
    known.wish({ hide: note.id });
  });

function makeEvent(event: WorkerEvent, known: Known): Waiting {
  if ('push' in event)
    return new scope.PushEvent('push', event.push === null ? {} : { data: Uint8Array.fromBase64(event.push) });
  const happened = new scope.ExtendableEvent('notificationclick');
  put(happened, 'notification', made(event.click, known));
  put(happened, 'action', event.action);
  return happened;
}
