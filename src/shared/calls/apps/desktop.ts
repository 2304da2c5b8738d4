/** What the desktop and the browser around a web app do for it. None of it reaches files or programs. */
import { z } from 'zod';
import { call, everyKind, topic } from '../declared.ts';

const rule = { from: everyKind, accounts: 'first', grant: null } as const;
/** Calls that act on the calling page. Tasks and devices have none, so for them the calls do nothing, without an error. */
const ofPages = { ...rule, from: ['page'], others: undefined } as const;
const nothing = () => z.unknown();
const text = () => z.string().catch('');

export const desktop = {
  /** Asks the user first, as for any site. */
  'clipboard.read': call<{ text: string }>()({ ...rule, from: ['page'], takes: nothing }),
  'clipboard.write': call<void>()({ ...rule, pressed: true, takes: () => z.object({ text: z.coerce.string() }) }),
  /** A PNG in Base64. Refused while the page has another site embedded. */
  'capture.screenshot': call<string>()({
    ...rule,
    from: ['page'],
    others: '',
    pressed: true,
    perMinute: 60,
    takes: nothing,
  }),
  'system.openExternal': call<void>()({
    ...rule,
    pressed: true,
    perMinute: 30,
    takes: () => z.object({ url: z.string() }),
  }),
  'system.share': call<never>()({ ...rule, takes: nothing }),
  'system.revealPath': call<Record<string, never>>()({
    ...rule,
    grant: 'fs',
    takes: () => z.object({ path: z.string() }),
  }),
  'badge.set': call<void>()({ ...rule, accounts: 'every', takes: () => z.object({ count: z.number().catch(0) }) }),
  'ui.getSafeArea': call<Record<'top' | 'right' | 'bottom' | 'left', number>>()({ ...rule, takes: nothing }),
  /** Nothing to vibrate, rotate, or color here; apps that also run on phones call these. */
  vibrate: call<void>()({ ...rule, takes: nothing }),
  'orientation.lock': call<void>()({ ...rule, takes: nothing }),
  'orientation.unlock': call<void>()({ ...rule, takes: nothing }),
  'ui.setThemeColor': call<void>()({ ...rule, takes: nothing }),
  'wakeLock.request': call<void>()({ ...ofPages, takes: nothing }),
  'wakeLock.release': call<void>()({ ...ofPages, takes: nothing }),
  notify: call<void>()({
    ...rule,
    accounts: 'every',
    perMinute: 60,
    takes: () =>
      z.object({
        title: text(),
        body: text(),
        actions: z.array(z.object({ action: text(), title: text() })).catch([]),
        data: z.object({ url: text(), uri: text(), path: text() }).catch({ url: '', uri: '', path: '' }),
      }),
  }),
  'notifications.requestPermission': call<{ permission: 'granted' | 'denied' }>()({ ...rule, takes: nothing }),
  /** Requests the position once. "gps.position" reports it, only as precisely as the network allows. */
  'gps.start': call<void>()({ ...rule, perMinute: 10, takes: nothing }),
  'gps.stop': call<void>()({ ...rule, takes: nothing }),
};

/** What the user clicked on a notification of the app: `action` is the name of a button, and missing for the notification itself. */
export type NoticePress = { action?: string; data: { url: string; action?: string } };

export const desktopTopics = {
  'push.notificationClick': topic<NoticePress>()({ from: ['page'], accounts: 'every', grant: null }),
};
