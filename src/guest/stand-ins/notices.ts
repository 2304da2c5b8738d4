/**
 * The notices of visited pages. Chromium 156 refuses them to every embedded page, whatever the user has decided, so this stands
 * in for the engine's own class. Notices that a service worker sends by itself are not reached from here.
 */
import { NOTES, type NoteNews, type NoteWish } from '../../shared/page-notes.ts';
import type { QuibHost } from '../../shared/quib-host.ts';

export function offerNotices(host: QuibHost): void {
  if (!globalThis.Notification || !isSecureContext || top !== window) return;
  let permission: NotificationPermission = 'default';
  const shown = new Map<string, Notice>();
  const ask = (wish: NoteWish) => host.invoke(NOTES, wish).catch(() => null);

  class Notice extends EventTarget {
    static get permission() {
      return permission;
    }
    static get maxActions() {
      return 0;
    }
    static async requestPermission(callback?: NotificationPermissionCallback) {
      permission = ((await ask({ ask: true })) as NotificationPermission | null) ?? permission;
      callback?.(permission);
      return permission;
    }

    readonly tag: string;
    readonly #id = crypto.randomUUID();

    constructor(title: string, options?: NotificationOptions | null) {
      if (arguments.length === 0)
        throw new TypeError("Failed to construct 'Notification': 1 argument required, but only 0 present.");
      super();
      const { body = '', tag = '', silent = null } = options ?? {};
      this.tag = String(tag);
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
        tag: this.tag,
        silent,
      });
      shown.set(this.#id, this);
      void ask({
        id: this.#id,
        note: { title: String(title), body: String(body), tag: this.tag, silent: silent === true },
      });
    }

    close() {
      void ask({ id: this.#id, close: true });
    }
  }
  Object.defineProperty(Notice, 'name', { value: 'Notification' });
  Object.defineProperty(window, 'Notification', { value: Notice, writable: true, configurable: true });

  host.on(NOTES, (...news) => {
    const [id, what] = news as NoteNews;
    if (id === 'permission') permission = what as NotificationPermission;
    const note = shown.get(id);
    if (!note) return;
    if (what === 'close' || what === 'error') shown.delete(id);
    const handler = (note as unknown as Record<string, unknown>)[`on${what}`];
    if (typeof handler === 'function') note.addEventListener(what, handler as EventListener, { once: true });
    note.dispatchEvent(new Event(what, { cancelable: true }));
  });
}
