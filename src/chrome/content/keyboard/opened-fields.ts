/** Fields of the frame that a command opens. The page that was left may still hear what is typed for them, and sends it here. */
import { flushSync } from 'react-dom';
import type { TimedKey } from '../../../shared/page-key.ts';

const fields = new Map<string, (key: TimedKey) => void>();

/** Hands a key to the field that the command has opened. False when there is none. */
export function takeForField(command: string, key: TimedKey): boolean {
  const take = fields.get(command);
  take?.(key);
  return take !== undefined;
}

/**
 * Lets a field have what is typed after its command. `change` draws another text in it. Answers what begins anew, when the field is asked
 * for once more, and what ends it.
 */
export function hearFor(command: string, field: HTMLInputElement, change: (text: string) => void) {
  /** How many letters came from the page. They were pressed before those that the field has heard itself. */
  let early = 0;
  const take = ({ key }: TimedKey) => {
    const { value, selectionStart, selectionEnd } = field;
    const old = selectionStart === 0 && selectionEnd === value.length ? '' : value; // typing takes the place of the last words
    const isLetter = key.text !== undefined && key.text !== '\r';
    if (isLetter) flushSync(() => change(old.slice(0, early) + key.text + old.slice(early++)));
    else if (key.key === 'Backspace') {
      early = Math.max(0, early - 1);
      flushSync(() => change(old.slice(0, early) + old.slice(early + 1)));
    } else field.dispatchEvent(new KeyboardEvent('keydown', { key: key.key, bubbles: true, cancelable: true }));
  };
  fields.set(command, take);
  return {
    again: () => void (early = 0),
    stop: () => void (fields.get(command) === take && fields.delete(command)),
  };
}
