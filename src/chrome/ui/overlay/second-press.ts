import { host } from '#host';
import { DOUBLE_CLICK_MS } from './focus.ts';
import './overlay.css';

/**
 * Many people double-click everything. Where the first press closes a menu or a dialog, or brings another account's window to the front, the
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
  const lay = (first?: PointerEvent) => {
    end();
    sheet.className = first ? 'second-press' : 'second-press anywhere';
    sheet.style.translate = first ? `${first.clientX}px ${first.clientY}px` : '';
    document.body.append(sheet);
    timer = setTimeout(end, DOUBLE_CLICK_MS);
  };
  const hear = (press: PointerEvent) => {
    const { button, target } = press;
    if (target === sheet) end();
    else if (button === 0 && target instanceof Element && target.closest('[data-overlay-layer]')) lay(press);
  };
  sheet.addEventListener('mousedown', (event) => {
    event.preventDefault(); // the page keeps the keyboard
    event.stopPropagation();
  });
  addEventListener('pointerup', hear, true);
  const unsubscribe = host.desktop?.bridge.onChosen(() => lay());
  return () => {
    removeEventListener('pointerup', hear, true);
    unsubscribe?.();
    end();
  };
}
