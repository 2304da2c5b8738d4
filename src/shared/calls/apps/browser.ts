/** What the user's own apps may do with the browser that shows them. */
import { z } from 'zod';
import { call, everyKind } from '../declared.ts';

const rule = { from: everyKind, accounts: 'first', grant: null } as const;
/**
 * Overrides `from` so that only pages are served, for calls about the calling page itself.
 */
const ofPages = { ...rule, from: ['page'], others: undefined } as const;
const nothing = () => z.unknown();
/**
 * Never fails: a missing value, a wrong type or more than 4096 characters becomes an empty string.
 * Text that is too long is therefore lost entirely, not cut to length.
 */
const text = () => z.string().max(4096).catch('');
/**
 * Doesn't convert: 1 or "true" becomes false, as does a missing value.
 */
const flag = () => z.boolean().catch(false);

export const browser = {
  'browser.openApp': call<void>()({
    ...rule,
    pressed: true,
    perMinute: 60,
    // Only `url` can make the call fail. An icon given as a data URL of 5000 characters merely
    // arrives empty.
    takes: () =>
      z.object({ url: z.string().max(4096), appId: text(), title: text(), icon: text(), closeCaller: flag() }),
  }),
  /** Has no effect for search engines that the browser does not offer. */
  'browser.setSearchEngine': call<void>()({ ...rule, takes: () => z.object({ queryUrl: text() }) }),
  'pwa.install': call<void>()({ ...ofPages, pressed: true, takes: nothing }),
  'billing.purchase': call<void>()({
    ...rule,
    pressed: true,
    perMinute: 10,
    takes: () => z.object({ productId: text() }),
  }),
  'billing.restore': call<void>()({ ...rule, pressed: true, perMinute: 10, takes: nothing }),
  'feedback.register': call<void>()({ ...ofPages, takes: () => z.object({ acks: flag() }) }),
  'feedback.complete': call<void>()({
    ...ofPages,
    takes: () => z.object({ requestId: text(), ok: flag(), error: text() }),
  }),
  'media.inuse': call<void>()({
    ...ofPages,
    takes: () => z.object({ video: flag(), audio: flag(), speaker: flag() }),
  }),
  'media.idle': call<void>()({ ...ofPages, takes: nothing }),
  'media.devices': call<void>()({
    ...ofPages,
    // A device without a label is kept with an empty one, but a list of 201 devices, or an entry
    // that is no object, fails as a whole.
    takes: () => z.object({ devices: z.array(z.object({ kind: text(), deviceId: text(), label: text() })).max(200) }),
  }),
  /** The preferred camera, microphone, and speaker, by kind. */
  'media.getPreferred': call<Record<string, unknown>>()({ ...rule, takes: nothing }),
};
