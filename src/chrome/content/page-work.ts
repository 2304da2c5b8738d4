/** What a page has to lose. Whoever ends a page, or takes it elsewhere, asks here first. */
import type { GuestView } from './guest-view.ts';
import { answerField, askToLeave } from './page-dialog.ts';

/** A page on a busy machine was seen to need seconds, and what was typed there would be lost without a word. */
const OBJECTION_MS = 6000;

/**
 * Whether the page itself says that something would be lost. Null when it is too busy to answer. `way` is for steps that may
 * stay in the same document: an address, or a number of steps in the history.
 */
export async function minds(
  view: GuestView,
  way: string | number | null = null,
  patience = OBJECTION_MS,
): Promise<boolean | null> {
  const late = new Promise<null>((resolve) => setTimeout(resolve, patience, null));
  const answer = view.run(`quibMinds(${JSON.stringify(way)})`).then(
    (answer) => answer === true,
    () => false,
  );
  return Promise.race([answer, late]);
}

/** Only then is it worth asking. Who closes a page while a question lies over it has answered it. */
export const mayObject = (view: GuestView): boolean =>
  view.touched && !answerField(view.element.parentElement ?? view.element);

/** False when the page has something to lose and the user stays. `show` brings it in sight; `way` is for one that only goes on. */
export async function mayEnd(view: GuestView, show = () => {}, way: string | number | null = null): Promise<boolean> {
  if (!mayObject(view) || !(await minds(view, way))) return true;
  if (!mayObject(view)) return false; // asked already
  show();
  return askToLeave(view.element);
}
