/**
 * In the service worker of a site, which is given one event. The engine has neither pushes nor notices for workers here, and lets
 * them open or show no page in a made event, so what stands in for that is laid into the worker with each.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';
import type { WorkerNote, WorkerWish } from '../../shared/site-worker.ts';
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

const run: PageScripts['site-worker'] = async ({ way, event, notes, subscription }) => {
  const scope = globalThis as WorkerScope;
  const say = (scope as unknown as Record<string, (text: string) => void>)[way]!;
  delete (scope as unknown as Record<string, unknown>)[way]; // the way to the main process is ours alone
  const wish = (one: WorkerWish) => say(JSON.stringify(one));
  const shown = new Map(notes.map((note) => [note.id, note]));
  const put = (target: object, name: string, value: unknown) =>
    Object.defineProperty(target, name, { value, writable: true, configurable: true });

  const made = (note: WorkerNote) =>
    noticeOf(note, () => {
      shown.delete(note.id);
      wish({ hide: note.id });
    });
  put(scope.Notification, 'permission', 'granted');
  const registration = Object.getPrototypeOf(scope.registration);
  put(registration, 'showNotification', async (...[title, options]: Parameters<typeof noteFrom>) => {
    const note = noteFrom(title, options);
    if (note.tag) for (const [id, other] of shown) if (other.tag === note.tag) shown.delete(id);
    shown.set(note.id, note);
    wish({ show: note });
  });
  put(registration, 'getNotifications', async ({ tag = '' } = {}) =>
    [...shown.values()].filter((note) => !tag || note.tag === tag).map(made),
  );
  let own =
    subscription &&
    subscriptionOf(subscription, async () => {
      own = null;
      wish({ unsubscribe: true });
      return true;
    });
  put(Object.getPrototypeOf(scope.registration.pushManager), 'getSubscription', async () => own);
  put(Object.getPrototypeOf(scope.registration.pushManager), 'subscribe', async () => {
    if (own) return own;
    throw new DOMException('Subscribe in a page.', 'NotAllowedError');
  });
  const needsClick = () => {
    if (!('click' in event)) throw new DOMException('Not allowed without a click.', 'InvalidAccessError');
  };
  put(Object.getPrototypeOf(scope.clients), 'openWindow', async (url: string) => {
    needsClick();
    wish({ open: new URL(url, location.href).href });
    return null; // as for a page of another site
  });
  put(scope.WindowClient.prototype, 'focus', async function focus(this: Client) {
    needsClick();
    wish({ focus: this.url });
    return this;
  });

  const happening = makeEvent();
  const waits: unknown[] = [];
  happening.waitUntil = (work) => void waits.push(work);
  scope.dispatchEvent(happening);
  for (let done = 0; done < waits.length; ) done = (await Promise.allSettled(waits)).length;

  function makeEvent(): Waiting {
    if ('push' in event)
      return new scope.PushEvent('push', event.push === null ? {} : { data: Uint8Array.fromBase64(event.push) });
    const happened = new scope.ExtendableEvent('notificationclick');
    put(happened, 'notification', made(event.click));
    put(happened, 'action', event.action);
    return happened;
  }
};
export default run;
