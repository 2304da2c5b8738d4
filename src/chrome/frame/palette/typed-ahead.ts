import { host } from '#host';
import { type Dispatch, type RefObject, type SetStateAction, useLayoutEffect } from 'react';
import { flushSync } from 'react-dom';
import { passedOn, type TimedKey } from '../../../shared/page-key.ts';

/** Typed before there was a field. */
const early: TimedKey[] = [];
export const typeAhead = (typed: TimedKey): void => void early.push(typed);

/**
 * Until the field has the keyboard a visited page gets what is typed, and sends it after us; or no element gets it at all. Keys
 * of all ways can cross, so each letter is put where it belongs by the time of its press.
 */
export function useTypedAhead(
  input: RefObject<HTMLInputElement | null>,
  seed: string,
  setText: Dispatch<SetStateAction<string>>,
): void {
  useLayoutEffect(() => {
    const field = input.current;
    /** Of each letter in the field, as long as nothing but letters at its end has come. */
    let times: number[] | null = [];
    const note = (event: Event) => {
      const { data, inputType, timeStamp } = event as InputEvent;
      const isNext =
        inputType === 'insertText' && data?.length === 1 && field?.value.length === (times?.length ?? -1) + 1;
      if (isNext) times?.push(performance.timeOrigin + timeStamp);
      else times = null;
    };
    // At once, since the next key changes what the field then shows.
    const change = (next: (typed: string) => string) =>
      flushSync(() => setText((text) => next(text === seed && (times?.length ?? 1) === 0 ? '' : text)));
    const add = (letter: string, time: number) => {
      const later = times?.findIndex((other) => other > time) ?? -1;
      change((typed) => (later < 0 ? typed + letter : typed.slice(0, later) + letter + typed.slice(later)));
      times?.splice(later < 0 ? times.length : later, 0, time);
    };
    const take = ({ key, time }: TimedKey) => {
      if (key.text && key.text !== '\r') add(key.text, time);
      else if (key.key === 'Backspace') {
        change((typed) => typed.slice(0, -1));
        times?.pop();
      } else field?.dispatchEvent(new KeyboardEvent('keydown', { key: key.key, bubbles: true, cancelable: true }));
    };
    const takeStray = (event: KeyboardEvent) => {
      // The page's element keeps the focus for a moment after its page has lost the keyboard.
      const isNobodys = event.target === document.body || (event.target as Element).localName === 'controlledframe';
      const key = isNobodys && event.key !== 'Tab' ? passedOn(event) : null;
      const isEnter = isNobodys && event.key === 'Enter';
      if (!key && !isEnter) return;
      event.preventDefault();
      if (isEnter)
        field?.dispatchEvent(new KeyboardEvent('keydown', event)); // with Alt and others it opens elsewhere
      else if (key) take({ key, time: performance.timeOrigin + event.timeStamp });
    };
    queueMicrotask(() => early.splice(0).forEach(take)); // not within this render
    const stop = host.bridge.onTyped?.(take);
    field?.addEventListener('input', note);
    addEventListener('keydown', takeStray, true);
    return () => {
      stop?.();
      field?.removeEventListener('input', note);
      removeEventListener('keydown', takeStray, true);
    };
  }, [input, seed, setText]);
}
