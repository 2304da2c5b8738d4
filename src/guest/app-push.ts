/**
 * Push messages, notifications with buttons, and the offer to install, in the pages of the user's own apps. The browser provides all of
 * it, so they need no service worker: whenever they look for one, they find the same registration, with a working push manager.
 */
import type { AppSubscription } from '../shared/calls/apps/push.ts';
import { APP_PUSH } from '../shared/page-push.ts';
import type { PageHost } from '../shared/quib-host.ts';
import { keyText, subscriptionOf } from './subscription.ts';

/**
 * The link may sit directly in the click's data or one level deeper, under the notification's own
 * data.
 */
type Click = { url?: unknown; uri?: unknown; path?: unknown; data?: Click };
type NoticeOptions = NotificationOptions & { actions?: { action?: string; title?: string; icon?: string }[] };

const INSTALLED_MS = 2200;
const FADE_MS = 300;

export function offerAppPush({ invoke, on }: PageHost): void {
  // The mark on the window makes a second call do nothing, so the prototypes and listeners are set
  // up once per page.
  if (APP_PUSH in window || !navigator.serviceWorker || !globalThis.ServiceWorkerRegistration) return;
  Object.defineProperty(window, APP_PUSH, { value: true });
  // Failures are logged and thrown again, so that the promise the page is waiting for rejects too.
  const call = async (channel: string, payload: object = {}) => {
    try {
      return await invoke('quibNative:invoke', { channel, payload });
    } catch (error) {
      console.warn('[quib-pwa] op failed:', channel, error);
      throw error;
    }
  };

  let current: PushSubscription | null = null;
  // Remembers the subscription that the page gets. It is forgotten only after the browser has
  // confirmed the unsubscribing; if that call fails, it stays current.
  const keep = ({ endpoint, p256dh, auth }: AppSubscription): PushSubscription =>
    (current = subscriptionOf({ endpoint, keys: { p256dh, auth }, applicationServerKey: '' }, async () => {
      await call('push.unsubscribe', { endpoint });
      current = null;
      return true;
    }));
  const pushManager = {
    async subscribe({ applicationServerKey, userVisibleOnly }: PushSubscriptionOptionsInit = {}) {
      const wish = { applicationServerKey: keyText(applicationServerKey), userVisibleOnly: userVisibleOnly === true };
      return keep((await call('push.subscribe', wish)) as AppSubscription);
    },
    async getSubscription() {
      // The browser is asked only while none is remembered. If its answer has no endpoint, the
      // variable is read again after the wait, so a subscription made in the meantime is still
      // returned.
      const known = current ? null : ((await call('push.getSubscription')) as AppSubscription | null);
      return known?.endpoint ? keep(known) : current;
    },
    permissionState: async () => 'prompt' as const,
  };
  const showNotification = async (title = '', { body, icon, tag, data, actions }: NoticeOptions = {}) => {
    // Missing texts become empty strings, but a missing list of buttons stays missing: the field
    // is then left out of the message below.
    const buttons = actions?.map((one) => ({
      action: one.action ?? '',
      title: one.title ?? '',
      icon: one.icon ?? '',
    }));
    await call('notify', {
      title: String(title),
      body: body ?? '',
      icon: icon ?? '',
      tag: tag ?? '',
      data: data ?? {},
      ...(buttons && { actions: buttons }),
    });
  };
  // The prototypes are changed as well, so that a registration or push manager made by the engine
  // itself behaves like ours.
  Object.assign(ServiceWorkerRegistration.prototype, { showNotification });
  if (globalThis.PushManager) Object.assign(PushManager.prototype, pushManager);

  const nothing = () => {};
  const worker = {
    state: 'activated',
    scriptURL: `${origin}/quib-native-push-sw.js`,
    postMessage: nothing,
    addEventListener: nothing,
    removeEventListener: nothing,
    onstatechange: null,
    onerror: null,
  };
  // Built on the engine's prototype so that an instanceof check in the page succeeds.
  const registration = ofKind(ServiceWorkerRegistration.prototype, {
    scope: `${origin}/`,
    active: worker,
    installing: null,
    waiting: null,
    updateViaCache: 'none',
    pushManager: ofKind(globalThis.PushManager?.prototype ?? null, pushManager),
    addEventListener: nothing,
    removeEventListener: nothing,
    update: async () => {},
    unregister: async () => true,
    showNotification,
    getNotifications: async () => [],
    onupdatefound: null,
  });
  const container = navigator.serviceWorker;
  // Defined on the container itself, because "ready" is a getter on the prototype and can't be
  // assigned. Registering ignores its arguments: no script is loaded, and the page gets the shared
  // registration.
  for (const [name, value] of Object.entries({
    register: async () => registration,
    getRegistration: async () => registration,
    getRegistrations: async () => [registration],
    ready: Promise.resolve(registration),
  }))
    Object.defineProperty(container, name, { value, configurable: true });

  // Opens the link of a clicked notification, in the top window only. Data of the form { data: {
  // url: '/inbox' } } leads to /inbox on the current site, since the link is resolved against the
  // page's address.
  const follow = (message: unknown) => {
    const { event, data } = (message ?? {}) as { event?: string; data?: Click };
    if (event !== 'push.notificationClick' || window !== top) return;
    const { url, uri, path } = data?.data ?? data ?? {};
    const page = URL.parse(String(url || uri || path || ''), location.href);
    // An empty link would resolve to the current page, so its absence is checked separately. Only
    // web addresses pass, which keeps a "javascript:" link from running as code.
    if (!page || !(url || uri || path) || !/^https?:$/.test(page.protocol)) return;
    // Setting the same address again could reload the page and lose its state.
    if (page.href !== location.href) location.href = page.href;
  };
  on('quibNative:event', follow);
  addEventListener('quibNative', (event) => follow((event as CustomEvent).detail)); // the event that the phone's apps get

  if (window !== top) return;
  // Waits for the page to load, so that its manifest link and its listeners have had time to
  // appear.
  if (document.readyState === 'complete') offerInstall(call);
  else addEventListener('load', () => offerInstall(call), { once: true });
}

/** An object of one of the engine's types. The type's members can only be read on the engine's own objects, so ours shadow them all. */
function ofKind(kind: object | null, members: object): object {
  // Members are defined rather than assigned, because assigning over an inherited getter without a
  // setter throws. They stay writable, so a page can still set its own handlers.
  const made = Object.create(kind);
  for (const [name, value] of Object.entries(members))
    Object.defineProperty(made, name, { value, writable: true, enumerable: true, configurable: true });
  return made;
}

/** Tells an app that it can be installed, so that it can offer its own button. */
function offerInstall(call: (channel: string) => Promise<unknown>): void {
  if (!document.querySelector('link[rel~="manifest"]')) return;
  // Pages look for this property to learn whether installing is supported at all.
  if (!('onbeforeinstallprompt' in window)) Object.assign(window, { onbeforeinstallprompt: null });
  const outcome = { outcome: 'accepted', platform: 'quib' };
  const offer = () => {
    const event = Object.assign(new Event('beforeinstallprompt', { cancelable: true }), {
      platforms: ['quib'],
      userChoice: Promise.resolve(outcome),
      async prompt() {
        await call('pwa.install').catch(() => {});
        sayInstalled();
        dispatchEvent(new Event('appinstalled'));
        return outcome;
      },
    });
    // Also left on the window, where a script that starts after the event can find it.
    Object.assign(window, { deferredPrompt: event });
    dispatchEvent(event);
  };
  // Offered twice: a page that adds its listener between 100 and 800 ms still gets the second
  // event, and one that listened from the start gets both.
  for (const ms of [100, 800]) setTimeout(offer, ms);
}

/**
 * Shows a short note that lets clicks through. It starts to fade after 2200 ms and is removed at
 * 2500 ms, when the fade has ended.
 */
function sayInstalled(): void {
  const note = document.createElement('div');
  note.textContent = '✓ Added to your dock';
  note.role = 'status';
  Object.assign(note.style, {
    position: 'fixed',
    bottom: '24px',
    left: '50%',
    translate: '-50%',
    zIndex: '2147483647',
    padding: '10px 18px',
    borderRadius: '99px',
    background: '#1c1b1f',
    color: '#fff',
    font: '500 14px/1.3 system-ui, sans-serif',
    pointerEvents: 'none',
    opacity: '0',
    transition: `opacity ${FADE_MS}ms`,
  });
  document.body.append(note);
  // The note must first be styled with opacity 0, or there would be no change to animate.
  requestAnimationFrame(() => (note.style.opacity = '1'));
  setTimeout(() => (note.style.opacity = '0'), INSTALLED_MS);
  setTimeout(() => note.remove(), INSTALLED_MS + FADE_MS);
}
