/**
 * Pages that want the mouse or keys for themselves. Their element locks it once the user has allowed that, and reports what happens
 * then.
 */
import {
  FREE_POINTER,
  FULL_SCREEN_KEYS,
  LOCK_POINTER,
  LOCKED_INPUT,
  type LockedInput,
} from '../../shared/page-questions.ts';
import type { Sender } from '../channels.ts';
import type { PageChannels } from './channels.ts';
import type { Page } from './page.ts';

/** Pages whose element has a pending pointer lock request, with the function that answers it. */
const asked = new WeakMap<Page, (isLocked: boolean) => void>();
/** Sends to the document that has locked the pointer. */
const holders = new WeakMap<Page, Sender['document']['tell']>();
/** The keys that pages have asked for while they are full screen. */
const keptKeys = new WeakMap<Page, string[] | null>();

export function servePointerLocks(channels: PageChannels): void {
  channels.handle(LOCK_POINTER, { pages: 'all' }, async ({ contents, frame: { url }, document }) => {
    const page = contents as Page;
    const { element, window, presses } = page;
    if (
      !element ||
      !window ||
      !presses.areRecent ||
      !(await page.session.permissions.asked(page, { permission: 'pointerLock', url }))
    )
      return false;
    if (page.destroyed || !page.shown) return false;
    const lock = async () => {
      await page.keepFocus(true); // our own document takes the keyboard along
      await window.contents.run('0', { gesture: true }); // the engine locks the pointer only after a user gesture in the requesting document
      return new Promise<boolean>((resolve) => {
        asked.get(page)?.(false);
        asked.set(page, resolve);
        element.tell('lock-pointer');
      });
    };
    // A page that also requests full screen uses up the first gesture.
    const isLocked = (await lock()) || (await lock());
    if (!isLocked) return false;
    holders.set(page, document.tell);
    void window.contents.send(FULL_SCREEN_KEYS, keptKeys.get(page) ?? null);
    page.onceLeft(() => page.element?.tell('free-pointer'));
    return true;
  });
  channels.listen(FREE_POINTER, { pages: 'all' }, ({ contents }) => {
    const page = contents as Page;
    if (holders.has(page)) page.element?.tell('free-pointer');
  });
  channels.handle(FULL_SCREEN_KEYS, { pages: 'all' }, async ({ contents, frame }, codes) => {
    if (!frame.top) return;
    const page = contents as Page;
    const kept = Array.isArray(codes) ? codes.map(String) : null;
    keptKeys.set(page, kept);
    page.onceLeft(() => keptKeys.delete(page));
    page.element?.tell('keep-keys', kept);
    // Our own scripts take the browser's shortcuts out of the keys, in the page and wherever a locked pointer takes the keyboard.
    await Promise.all([page.send(FULL_SCREEN_KEYS, kept), page.window?.contents.send(FULL_SCREEN_KEYS, kept)]);
  });
}

export function hearLockedInput(page: Page, input: LockedInput): void {
  if ('state' in input) {
    asked.get(page)?.(input.state === 'locked');
    asked.delete(page);
    if (input.state === 'free') void page.keepFocus(false);
  }
  holders.get(page)?.(LOCKED_INPUT, input);
  if ('state' in input && input.state === 'free') holders.delete(page);
}
