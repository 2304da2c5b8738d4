/** What a page has to lose. Whatever closes a page, or takes it elsewhere, asks here first. */
import type { GuestView } from './guest-view.ts';
import { answerField, askToLeave } from './page-dialog.ts';

/**
 * How long a page may take to say what it has to lose. On a busy machine pages were seen to need seconds, and what was typed there
 * would be lost without a word.
 */
const OBJECTION_MS = 6000;

/**
 * Why a page ends. A closed tab can be had back as it was for a while, so only the page's own objection counts. A page that goes to
 * sleep, closes with its window or is replaced by another one loses what somebody has written there.
 */
export type End = 'tab' | 'sleep' | 'window' | 'elsewhere';

/**
 * Whether something would be lost. Null when the page is too busy to answer. `way` is for steps that may stay in the same
 * document: an address, or a number of steps in the history.
 */
export async function minds(
  view: GuestView,
  way: string | number | null = null,
  { patience = OBJECTION_MS, end = 'tab' }: { patience?: number; end?: End } = {},
): Promise<boolean | null> {
  if (end === 'sleep' && view.written) return true;
  const late = new Promise<null>((resolve) => setTimeout(resolve, patience, null));
  const question = `${end === 'tab' ? 'quibMinds' : 'quibWouldMiss'}(${JSON.stringify(way)})`;
  const answer = view
    .heard()
    .then(() => view.run(question))
    .then(
      (answer) => answer === true,
      () => false,
    );
  return Promise.race([answer, late]);
}

/**
 * Whether the page may have something to lose, so that asking it is worth the time. Who closes a page while a question lies over it
 * has answered that question.
 */
export const mayObject = (view: GuestView): boolean =>
  view.touched && !answerField(view.element.parentElement ?? view.element);

/**
 * Asks the user when the page has something to lose. False when they stay. `show` brings the page in sight; `way` is for a page that
 * only goes on.
 */
export async function mayEnd(
  view: GuestView,
  show = () => {},
  way: string | number | null = null,
  end: End = 'tab',
): Promise<boolean> {
  if (!mayObject(view) || !(await minds(view, way, { end }))) return true;
  if (!mayObject(view)) return false; // the question is open already
  show();
  return askToLeave(view.element);
}
