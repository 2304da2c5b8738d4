/**
 * What is typed while the user is asked whether to leave a page is for nobody, and certainly not for the page that comes next. If they had
 * begun before the question came up, that part is void too: half a word helps nobody.
 */
type Question = {
  /** The frame of the page that was about to be left. */
  place: Element | null;
  /** When the question came up, and when it last received a click or key. */
  from: number;
  until: number;
  isTyped: boolean;
};

let last: Question = { place: null, from: 0, until: 0, isTyped: false };

export const questionHasEnded = (question: Question): void => void (last = question);

/** `place`: where the key was to go next. The question was only about that page. */
export const isForNobody = (pressedAt: number, place = last.place): boolean =>
  place === last.place && pressedAt <= last.until && (last.isTyped || pressedAt > last.from);
