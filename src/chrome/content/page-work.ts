/** What a page has to lose. Whatever closes a page, or takes it elsewhere, asks here first. */
import { isInCall } from './calls.ts';
import type { GuestView } from './guest-view.ts';
import { waitsItself, askToLeave } from './page-dialog.ts';

/**
 * How long a page may take to report what it would lose. On busy machines, pages have needed seconds, and text typed there would be lost
 * silently.
 */
const OBJECTION_MS = 6000;

/**
 * Why a page ends. A closed tab can be restored as it was for a while, so only the page's own objection counts. A page that goes to sleep,
 * closes with its window, or is replaced loses what was typed there. "key": Escape closes a popup, but people also press it for something else.
 * "below": a popup ends with the tab below it.
 */
export type End = 'tab' | 'below' | 'sleep' | 'window' | 'elsewhere' | 'key';

/**
 * Whether something would be lost. Null if the page is too busy to answer. `way` is for navigations that may stay in the same document: an
 * address or a number of history steps.
 */
export async function minds(
  view: GuestView,
  way: string | number | null = null,
  { patience = OBJECTION_MS, end = 'tab' }: { patience?: number; end?: End } = {},
): Promise<boolean | null> {
  if (end === 'sleep' && view.written) return true;
  // Whoever presses Escape, or closes the mail from which the call was opened, doesn't mean to hang up.
  if ((end === 'key' || end === 'below') && isInCall(view)) return true;
  const late = new Promise<null>((resolve) => setTimeout(resolve, patience, null));
  const question = end === 'tab' || end === 'below' ? 'quibMinds' : 'quibWouldMiss';
  const to = JSON.stringify(way);
  const ask = async () => {
    await view.heard();
    if (view.loading) return view.objects(question, way);
    if ((await view.run(`${question}(${to})`)) === true) return true;
    if (end === 'key' && (await view.run('quibHoldsText()')) === true) return true;
    return !(way !== null && (await view.run(`quibStaysHere(${to})`))) && view.framesMind();
  };
  return Promise.race([ask().catch(() => false), late]);
}

/**
 * Whether to ask the user, after the page's answer. One that can't answer, perhaps because another page of its site is waiting for the user,
 * may hold unsaved text, and a window that has closed can't be brought back.
 */
export const isWorthAsking = (view: GuestView, answer: boolean | null, end: End): boolean =>
  answer ?? (end === 'window' && view.written);

/** The pages from which popups were opened: a letter that was begun there may have been moved into the popup. */
export const openers = new WeakMap<GuestView, GuestView>();

/**
 * Whether the page may have something to lose, so that asking it is worth the time. Closing a page with an open question answers that
 * question.
 */
export const mayObject = (view: GuestView): boolean =>
  (view.touched || openers.get(view)?.written === true || isInCall(view)) &&
  !waitsItself(view.element.parentElement ?? view.element);

/**
 * Asks the user if the page has something to lose. False if they stay. `show` brings the page into view; `way` is for a page that only
 * navigates, and null if it reloads.
 */
export async function mayEnd(
  view: GuestView,
  show = () => {},
  way: string | number | null = null,
  end: End = 'tab',
): Promise<boolean> {
  if (!mayObject(view) || !isWorthAsking(view, await minds(view, way, { end }), end)) return true;
  if (!mayObject(view)) return false; // the question is already open
  show();
  return askToLeave(view.element, { reloads: end === 'elsewhere' && way === null });
}
