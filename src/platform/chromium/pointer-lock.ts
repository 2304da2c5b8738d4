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
/** Pages that have locked the pointer. `tell` sends to the document that asked for it. */
const holders = new WeakMap<Page, { tell: Sender['document']['tell']; ends: DisposableStack }>();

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
    const free = () => page.element?.tell('free-pointer');
    // The engine frees the pointer when our document loses the keyboard. But the page has it, so another program would get only the keys.
    const ends = new DisposableStack();
    ends.defer(page.onceLeft(free));
    ends.defer(window.on('blur', free));
    holders.set(page, { tell: document.tell, ends });
    return true;
  });
  channels.listen(FREE_POINTER, { pages: 'all' }, ({ contents }) => {
    const page = contents as Page;
    if (holders.has(page)) page.element?.tell('free-pointer');
  });
  channels.handle(FULL_SCREEN_KEYS, { pages: 'all' }, async ({ contents, frame }, codes) => {
    if (!frame.top) return;
    const kept = Array.isArray(codes) ? codes.map(String) : null;
    const page = contents as Page;
    page.element?.tell('keep-escape', kept !== null && (kept.length === 0 || kept.includes('Escape')));
    await page.send(FULL_SCREEN_KEYS, kept); // to our own script, which leaves the page these keys
  });
}

export function hearLockedInput(page: Page, input: LockedInput): void {
  if ('state' in input) {
    asked.get(page)?.(input.state === 'locked');
    asked.delete(page);
  }
  const holder = holders.get(page);
  holder?.tell(LOCKED_INPUT, input);
  if (!('state' in input) || input.state !== 'free') return;
  holder?.ends.dispose();
  holders.delete(page);
}
