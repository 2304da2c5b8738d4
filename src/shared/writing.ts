/** What someone has typed in a page, as it is kept in case the page ends without their doing. */

/** The page reports what would be lost with it whenever that has changed. */
export const WRITTEN_FIELDS = 'writing:fields';

/**
 * `called` is the page's name for the field, and `label` what people see beside it. `text` is what they have written, for reading and copying.
 * Rich text also has its `markup`. Plain fields have a `value` that can be filled in again, and what was there `before`. `isAside`: the
 * form that the page is sending does not contain it. `isSaved`: a server has stored it.
 */
export type WrittenField = {
  called: string;
  id: string;
  label: string;
  text: string;
  markup?: string;
  value?: string;
  before?: string;
  isAside?: true;
  isSaved?: true;
};

/** `at`: when the user typed last, by the clock that all documents share. `asksForLogin`: the page had a place to sign in all along. */
export type Typing = { at: number; asksForLogin: boolean };

/** What the page that answers a form says about it. "refused": its server failed. "login": it asks to sign in first. */
export type FormAnswer = 'taken' | 'refused' | 'login';

/**
 * What a page has of a text that an earlier one has lost. `isThere`: it shows the text. `fields`: the plain fields, by index, that can be
 * filled in, or have just been. If the text is there after a step through the history, the engine has filled them in, and nothing is saved.
 * `lackFrom`: where the first line that the page does not show begins in each text. Sites often bring back all but the last ones.
 */
export type Remains = { isThere: boolean; fields: number[]; lackFrom?: number[] };
