/**
 * The notices of visited pages. Chromium 156 refuses them to every embedded page, whatever the user has decided, so this stands
 * in for the engine's own class. Notices that a service worker sends by itself are not reached from here.
 */
import { NOTES } from '../../shared/page-notes.ts';
import { type Ask, questionScript, relayScript } from './page-questions.ts';

/** For the page's own world, and for the world of our scripts. */
export const NOTES_PAGE_SCRIPT = `(${offerNotes})(${questionScript(NOTES)}, ${JSON.stringify(NOTES)});`;
export const NOTES_HOST_SCRIPT = relayScript(NOTES);

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
function offerNotes(ask: Ask, channel: string): void {
  const page = globalThis as any;
  const { document, Event, EventTarget, Notification: engines, ServiceWorkerRegistration, top } = page;
  if (!engines || !page.isSecureContext || top !== page) return;
  let permission = 'default';
  const shown = new Map<string, any>();

  class Notification extends EventTarget {
    static get permission() {
      return permission;
    }
    static get maxActions() {
      return 0;
    }
    static async requestPermission(callback?: (answer: string) => void) {
      permission = (await ask({ ask: true })) ?? permission;
      callback?.(permission);
      return permission;
    }

    readonly #id = page.crypto.randomUUID();

    constructor(title: string, options: any = {}) {
      if (arguments.length === 0)
        throw new TypeError("Failed to construct 'Notification': 1 argument required, but only 0 present.");
      super();
      const { body = '', tag = '', silent = null } = options ?? {};
      Object.assign(this, {
        dir: 'auto',
        lang: '',
        icon: '',
        image: '',
        badge: '',
        data: null,
        requireInteraction: false,
        timestamp: Date.now(),
        actions: [],
        onclick: null,
        onclose: null,
        onerror: null,
        onshow: null,
        ...options,
        title: String(title),
        body: String(body),
        tag: String(tag),
        silent,
      });
      shown.set(this.#id, this);
      void ask({
        id: this.#id,
        note: { title: String(title), body: String(body), tag: String(tag), silent: silent === true },
      });
    }

    close() {
      void ask({ id: this.#id, close: true });
    }
  }
  Object.defineProperty(page, 'Notification', { value: Notification, writable: true, configurable: true });

  document.addEventListener(`${channel} news`, ({ detail }: any) => {
    const [id, what] = JSON.parse(detail);
    if (id === 'permission') permission = what;
    const note = shown.get(id);
    if (!note) return;
    if (what === 'close' || what === 'error') shown.delete(id);
    const handler = note[`on${what}`];
    if (typeof handler === 'function') note.addEventListener(what, handler, { once: true });
    note.dispatchEvent(new Event(what, { cancelable: true }));
  });

  if (!ServiceWorkerRegistration) return;
  ServiceWorkerRegistration.prototype.showNotification = async (title: string, options: any) => {
    if (permission !== 'granted')
      throw new TypeError(
        "Failed to execute 'showNotification' on 'ServiceWorkerRegistration': No notification permission has been granted for this origin.",
      );
    new Notification(title, options);
  };
  ServiceWorkerRegistration.prototype.getNotifications = async ({ tag = '' } = {}) =>
    [...shown.values()].filter((note) => !tag || note.tag === tag);
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
