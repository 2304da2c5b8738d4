/**
 * The notifications of visited pages. Chromium 156 refuses them to every embedded page, whatever the user has decided, so we show them
 * instead. Notifications that a service worker sends by itself can't be reached from here.
 */
import {
  NOTE_PERMISSIONS,
  NOTES,
  type NoteNews,
  type NoteWish,
  SITE_DECISIONS,
  type SiteDecisions,
} from '../../shared/page-notes.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn, standInValue, watchClass } from '../stand-in.ts';

export function offerNotices(host: PageHost): void {
  if (!globalThis.Notification || !isSecureContext) return;
  const first = top === window ? 'default' : permissionOfPage();
  if (!first) return;
  let permission: NotificationPermission = first;
  const shown = new Map<string, Notification>();
  const ids = new WeakMap<Notification, string>();
  const ask = (wish: NoteWish) => host.invoke(NOTES, wish).catch(() => null);

  standInValue(Notification as { permission: NotificationPermission }, 'permission', () => () => permission);
  standIn(Notification, 'requestPermission', () => async (callback) => {
    permission = ((await ask({ ask: true })) as NotificationPermission | null) ?? permission;
    callback?.(permission);
    return permission;
  });
  standIn(
    Notification.prototype,
    'close',
    () =>
      function () {
        const id = ids.get(this);
        if (id) void ask({ id, close: true });
      },
  );
  watchClass('Notification', (note) => {
    // The engine reports that the notification was refused. We hide that from the page, since we show it ourselves.
    note.addEventListener('error', (event) => event.isTrusted && event.stopImmediatePropagation());
    const id = crypto.randomUUID();
    ids.set(note, id);
    shown.set(id, note);
    const { title, body, tag, silent, requireInteraction } = note;
    void ask({ id, note: { title, body, tag, silent: silent === true, requireInteraction } });
  });

  host.on(SITE_DECISIONS, (decisions) => {
    permission = NOTE_PERMISSIONS[(decisions as SiteDecisions).notifications];
  });
  host.on(NOTES, (...news) => {
    const [id, what] = news as NoteNews;
    if (id === 'permission') permission = what as NotificationPermission;
    const note = shown.get(id);
    if (!note) return;
    if (what === 'close' || what === 'error') shown.delete(id);
    note.dispatchEvent(new Event(what, { cancelable: true }));
  });
}

/** Webmail, for example, sends notifications from frames of its own. Null in another site's frame, which may not send any. */
function permissionOfPage(): NotificationPermission | null {
  try {
    return (top as Window & typeof globalThis).Notification.permission;
  } catch {
    return null;
  }
}
