/**
 * Calls to a service worker for which the engine has no service: a request to subscribe to push messages would wait forever, and
 * notifications that the worker should hear about are refused. So the main process answers.
 */
import { APP_PUSH, PAGE_PUSH, type PagePushAnswer, type PagePushWish } from '../../shared/page-push.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn, standInValue } from '../stand-in.ts';
import { keyText, subscriptionOf } from '../subscription.ts';
import { noteFrom, noticeOf } from '../worker-notes.ts';

/** Shorter than the time for which we listen to a prepared worker. */
const PREPARED_MS = 10_000;
const PATIENCE_MS = 2000;

export function offerPush(host: PageHost): void {
  if (APP_PUSH in window || !globalThis.PushManager || !globalThis.ServiceWorkerRegistration || top !== window) return;
  const scopes = new WeakMap<PushManager, string>();
  const ask = async (wish: PagePushWish) => {
    const answer = (await host.invoke(PAGE_PUSH, wish)) as PagePushAnswer;
    if ('name' in answer) throw new DOMException(answer.message, answer.name);
    return answer;
  };
  const subscription = async (wish: PagePushWish): Promise<PushSubscription | null> => {
    const answer = await ask(wish);
    const end = () => ask({ op: 'unsubscribe', scope: wish.scope }).then(() => true);
    return 'subscription' in answer && answer.subscription ? subscriptionOf(answer.subscription, end) : null;
  };

  standInValue(
    ServiceWorkerRegistration.prototype,
    'pushManager',
    (engine) =>
      function () {
        const manager = engine.call(this);
        scopes.set(manager, this.scope);
        return manager;
      },
  );
  standIn(
    PushManager.prototype,
    'subscribe',
    () =>
      async function (options = {}) {
        if (!options.userVisibleOnly)
          throw new DOMException('Pushes must be visible to the user: set userVisibleOnly.', 'NotAllowedError');
        const key = keyText(options.applicationServerKey);
        return (await subscription({ op: 'subscribe', scope: scopes.get(this) ?? '', key }))!;
      },
  );
  standIn(
    PushManager.prototype,
    'getSubscription',
    () =>
      function () {
        return subscription({ op: 'getSubscription', scope: scopes.get(this) ?? '' });
      },
  );
  standIn(PushManager.prototype, 'permissionState', () => async () => {
    const permission = globalThis.Notification?.permission ?? 'denied';
    return permission === 'default' ? 'prompt' : permission;
  });
  // We only send messages in the newer of the two encodings.
  const encodings = Object.freeze(['aes128gcm']);
  standInValue(
    PushManager as { supportedContentEncodings: readonly string[] },
    'supportedContentEncodings',
    () => () => encodings,
  );

  standIn(
    ServiceWorkerRegistration.prototype,
    'showNotification',
    () =>
      async function (title, options) {
        if (Notification.permission !== 'granted')
          throw new TypeError(
            "Failed to execute 'showNotification' on 'ServiceWorkerRegistration': No notification permission has been granted for this origin.",
          );
        await ask({ op: 'show', scope: this.scope, note: noteFrom(title, options) });
      },
  );
  // Chat sites ask their worker to show notifications for incoming messages. It can do so for a while after being prepared.
  let preparedAt = -PREPARED_MS;
  let preparing: Promise<void> | null = null;
  const prepare = async () => {
    const asked = navigator.serviceWorker.ready.then(({ scope }) => ask({ op: 'prepare', scope }));
    // Even a page without a worker of its own may message one, and must not wait forever.
    await Promise.race([asked.catch(() => {}), new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))]);
    preparedAt = performance.now();
    preparing = null;
  };
  standIn(
    ServiceWorker.prototype,
    'postMessage',
    (engine) =>
      function (...given) {
        const isReady = !preparing && performance.now() - preparedAt < PREPARED_MS;
        if (isReady || Notification.permission !== 'granted' || this.state !== 'activated')
          return engine.apply(this, given);
        preparing ??= prepare();
        void preparing.then(() => engine.apply(this, given));
      },
  );

  standIn(
    ServiceWorkerRegistration.prototype,
    'getNotifications',
    () =>
      async function ({ tag = '' } = {}) {
        const { scope } = this;
        const answer = await ask({ op: 'shown', scope });
        const notes = 'notes' in answer ? answer.notes : [];
        return notes
          .filter((note) => !tag || note.tag === tag)
          .map((note) => noticeOf(note, () => void ask({ op: 'hide', scope, id: note.id })));
      },
  );
}
