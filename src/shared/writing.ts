/** What someone has typed in a page, as it is stored in case the page ends without their doing. */

/** The page reports the contents of its fields whenever they have changed. */
export const WRITTEN_FIELDS = 'writing:fields';

/**
 * How to find a field again after the page is reloaded: by the page's name for it and the label that people see, and its position among
 * fields that have both in common. `empty`: the page's name for it before the user typed there, if that has changed since.
 */
export type FieldPlace = { called: string; id: string; at: number; label?: string; empty?: string };
/**
 * The value of a rich text is its markup. `caret`: the keyboard was there, in a plain text at this letter. `before`: stands for the longer text
 * that was there before the user wrote (see `textMark`), and `hint` for one that disappeared once the user went there. `is`: "waiting" for the
 * page to show its field again, or left "aside" by the form that the page is sending. `above`: stands for the text of the block above, in
 * editors that have an element for each block. `signs`: stand for the headings and fields above it (see `signsOf`): the page may show another
 * customer or note there by now. `record`: stands for all text above it, if the page has sent this one to its
 * server, so that nothing is lost if it stays away.
 */
export type WrittenField = FieldPlace & {
  value: string;
  caret?: number;
  before?: number;
  hint?: number;
  above?: number;
  signs?: number[][];
  record?: number;
  is?: 'waiting' | 'aside';
};

/**
 * What the page that answers a form says about it. "refused": its server failed, or asks to sign in first. "unclear": it shows the form again
 * and also asks for a password.
 */
export type FormAnswer = 'taken' | 'refused' | 'unclear';
