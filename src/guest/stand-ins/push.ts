/** The engine has no push service: a page's wish to subscribe would wait for ever. So the main process answers it. */
import { APP_PUSH, PAGE_PUSH, type PagePushAnswer, type PagePushWish } from '../../shared/page-push.ts';
import type { QuibHost } from '../../shared/quib-host.ts';
import { keyText, subscriptionOf } from '../subscription.ts';

export function offerPush(host: QuibHost): void {
  if (APP_PUSH in window || !globalThis.PushManager || !globalThis.ServiceWorkerRegistration || top !== window) return;
  const scopes = new WeakMap<PushManager, string>();
  const ask = async (wish: PagePushWish): Promise<PushSubscription | null> => {
    const answer = (await host.invoke(PAGE_PUSH, wish)) as PagePushAnswer;
    if ('name' in answer) throw new DOMException(answer.message, answer.name);
    const { subscription } = answer;
    return subscription && subscriptionOf(subscription, () => end(wish.scope));
  };
  const end = (scope: string): Promise<boolean> => ask({ op: 'unsubscribe', scope }).then(() => true);

  const engine = Object.getOwnPropertyDescriptor(ServiceWorkerRegistration.prototype, 'pushManager')!;
  Object.defineProperty(ServiceWorkerRegistration.prototype, 'pushManager', {
    ...engine,
    get(this: ServiceWorkerRegistration) {
      const manager: PushManager = engine.get!.call(this);
      scopes.set(manager, this.scope);
      return manager;
    },
  });
  Object.assign(PushManager.prototype, {
    async subscribe(this: PushManager, options: PushSubscriptionOptionsInit = {}) {
      if (!options.userVisibleOnly)
        throw new DOMException('Pushes must be visible to the user: set userVisibleOnly.', 'NotAllowedError');
      return ask({ op: 'subscribe', scope: scopes.get(this) ?? '', key: keyText(options.applicationServerKey) });
    },
    getSubscription(this: PushManager) {
      return ask({ op: 'getSubscription', scope: scopes.get(this) ?? '' });
    },
    async permissionState() {
      const permission = globalThis.Notification?.permission ?? 'denied';
      return permission === 'default' ? 'prompt' : permission;
    },
  });
  // Messages come in the newer of two forms alone.
  Object.defineProperty(PushManager, 'supportedContentEncodings', {
    value: Object.freeze(['aes128gcm']),
    configurable: true,
  });
}
