import { host } from '#host';
import { PRESSED_ABOVE } from '../../../shared/guest-wire.ts';
import { DOUBLE_CLICK_MS } from './focus.ts';
import './overlay.css';

/** Called when a question appears, since a click there is a new one. */
export const letPressesThrough = (): void => document.querySelector('.second-press')?.remove();

/**
 * Many people double-click everything. Where the first press closes a menu, a dialog, or a window over this one, or brings another account's window to the front, the
 * second one would press whatever lies there, such as "Send" in a page. A clear sheet catches it.
 */
export function catchSecondPresses(): () => void {
  const sheet = document.createElement('div');
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    clearTimeout(timer);
    sheet.remove();
  };
  /** `first`: where the first press was; without it, the second one may be anywhere. */
  const lay = (first?: { x: number; y: number } | null) => {
    end();
    sheet.className = first ? 'second-press' : 'second-press anywhere';
    sheet.style.translate = first ? `${first.x}px ${first.y}px` : '';
    document.body.append(sheet);
    timer = setTimeout(end, DOUBLE_CLICK_MS);
  };
  const hear = (press: PointerEvent) => {
    const { button, target } = press;
    end(); // a press elsewhere comes from a hand that has moved on
    if (target === sheet || button !== 0 || !(target instanceof Element)) return;
    if (target.closest('[data-overlay-layer], .page-dialog')) lay(press);
  };
  sheet.addEventListener('mousedown', (event) => {
    event.preventDefault(); // the page keeps the keyboard
    event.stopPropagation();
  });
  addEventListener('pointerup', hear, true);
  const hearAbove = (event: Event) => {
    const { detail: place } = event as CustomEvent<{ x: number; y: number } | null>;
    lay(place && { x: place.x - screenX, y: place.y - screenY });
  };
  document.addEventListener(PRESSED_ABOVE, hearAbove);
  const unsubscribe = host.desktop?.bridge.onChosen(() => lay());
  return () => {
    removeEventListener('pointerup', hear, true);
    document.removeEventListener(PRESSED_ABOVE, hearAbove);
    unsubscribe?.();
    end();
  };
}
