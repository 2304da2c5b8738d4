/**
 * Input methods, which turn keys into Japanese or Chinese, work only while the engine knows of a focused field. An embedded page reports its
 * field when that changes, but the engine forgets it whenever the keyboard is elsewhere (seen in 156). Back in the page, letters would stay
 * Latin or get lost until someone clicked in another field. So each time the page gets the keyboard, its field changes for a moment.
 */
import { focusedIn } from './passwords/fields.ts';

export function wakeInputMethod(): void {
  let isComposing = false;
  for (const type of ['compositionstart', 'compositionend'])
    addEventListener(type, () => (isComposing = type === 'compositionstart'), true);
  addEventListener('focus', ({ target }) => {
    const field = focusedIn(document) as HTMLElement | null;
    if (target !== window || !field || !isWrittenIn(field)) return;
    const before = field.getAttribute('inputmode');
    const other = before === 'text' ? 'search' : 'text';
    field.setAttribute('inputmode', other);
    const restore = () => {
      // Any change would take the word away that has just been begun.
      if (isComposing) return addEventListener('compositionend', () => setTimeout(restore), { once: true });
      if (field.getAttribute('inputmode') !== other) return; // the page has changed it itself
      if (before === null) field.removeAttribute('inputmode');
      else field.setAttribute('inputmode', before);
    };
    requestAnimationFrame(() => requestAnimationFrame(restore)); // the engine looks once per frame
  });
}

const isWrittenIn = (element: HTMLElement): boolean =>
  element.isContentEditable || element.localName === 'input' || element.localName === 'textarea';
