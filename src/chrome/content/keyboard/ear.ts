/**
 * Input methods, which turn keys into Japanese or Chinese, put words together only in a field. In a new tab there is none for a moment, and
 * the first letters would be lost. So until its page can take the keyboard, a field that nobody sees has it; and even longer for people who
 * use input methods (see `give` in turn.ts).
 */
import { pageStorage, writeJson } from '../../state/storage.ts';

const field = document.createElement('input');
Object.assign(field, { className: 'ear', tabIndex: -1, ariaLabel: 'Address', autocomplete: 'off', spellcheck: false });
// The list of words to choose from appears here, in place of the address field.
field.style.cssText =
  'position: fixed; top: 20%; left: 50%; width: 1px; height: 1px; padding: 0; border: 0; opacity: 0';

/** From the first key of a word until the field has the word. */
let isAtWork = false;
let isComposing = false;
field.addEventListener('keydown', ({ key }) => (isAtWork ||= key === 'Process'));
field.addEventListener('compositionstart', () => (isComposing = true));
field.addEventListener('compositionend', () => (isComposing = false));
field.addEventListener('blur', () => {
  isComposing = false;
  field.remove();
});

export function listenForWords(): void {
  if (isEar(document.activeElement)) return; // a word may be on its way
  document.body.append(field);
  field.focus({ preventScroll: true });
}

const USED = 'quib-input-method';
/** Whether the user has ever written in the frame with an input method. */
export const usesInputMethod = (): boolean => pageStorage().getItem(USED) !== null;
addEventListener(
  'keydown',
  ({ key }) => key === 'Process' && !usesInputMethod() && writeJson(pageStorage(), USED, true),
  true,
);

export const isEar = (element: Element | null): boolean => element === field;

/** Whether the element is this field, and no word in it would be torn apart by moving the keyboard. */
export const isIdleEar = (element: Element): boolean => element === field && !isAtWork;

/** Calls the listener with each word, or with "" if the user gave it up. */
export function onWord(listener: (word: string) => void, signal: AbortSignal): void {
  const take = () => {
    if (!isAtWork || isComposing) return;
    isAtWork = false;
    const word = field.value;
    field.value = '';
    listener(word);
  };
  for (const type of ['compositionend', 'keyup', 'blur'])
    field.addEventListener(type, () => setTimeout(take), { signal }); // once the field has the word
}
