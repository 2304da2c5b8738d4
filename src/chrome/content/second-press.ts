import { DOUBLE_CLICK_MS } from '../ui/overlay/focus.ts';

/**
 * Many people double-click everything. Where the first press closes a menu or a question, or brings another account's window to the front,
 * the second one would press whatever the page has there, such as "Send". A clear sheet over the pages catches it.
 */
export function catchSecondPresses(card: HTMLElement): () => void {
  const sheet = document.createElement('div');
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    clearTimeout(timer);
    sheet.remove();
  };
  /** `first`: where the first press was; without it, the second one may be anywhere. */
  const lay = (first?: PointerEvent) => {
    end();
    const { left, top, right, bottom } = card.getBoundingClientRect();
    if (first && (first.clientX < left || first.clientX > right || first.clientY < top || first.clientY > bottom))
      return;
    sheet.className = first ? 'second-press' : 'second-press anywhere';
    sheet.style.translate = first ? `${first.clientX - left}px ${first.clientY - top}px` : '';
    card.append(sheet);
    timer = setTimeout(end, DOUBLE_CLICK_MS);
  };
  const hear = (press: PointerEvent) => {
    if (press.target === sheet) end();
    else if (!card.contains(press.target as Node)) lay(press); // buttons over a page often come in a row, as in several popups
  };
  sheet.addEventListener('mousedown', (event) => {
    event.preventDefault(); // the page keeps the keyboard
    event.stopPropagation();
  });
  addEventListener('pointerup', hear, true);
  const unsubscribe = vantle.onChosen?.(() => lay());
  return () => {
    removeEventListener('pointerup', hear, true);
    unsubscribe?.();
    end();
  };
}
