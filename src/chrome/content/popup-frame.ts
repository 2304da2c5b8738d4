/** Floats a window that a page has opened over that page, for as long as the page is shown. */
import type { GuestView } from './guest-view.ts';
import './popup-frame.css';

const LEAST = { width: 320, height: 240 };

export function floatPopup(popup: GuestView, opener: HTMLElement): void {
  const frame = document.createElement('div');
  frame.className = 'popup-frame';
  frame.setAttribute('role', 'dialog');
  const close = document.createElement('button');
  close.type = 'button';
  close.title = close.ariaLabel = 'Close';
  close.textContent = '✕';
  frame.append(popup.element, close);

  const place = () => {
    const box = opener.getBoundingClientRect();
    frame.hidden = box.width === 0;
    const width = box.width - 2 * pad(box.width, LEAST.width);
    const height = box.height - 2 * pad(box.height, LEAST.height);
    Object.assign(frame.style, { left: `${box.left + (box.width - width) / 2}px`, top: `${box.top + (box.height - height) / 2}px`, width: `${width}px`, height: `${height}px` });
  };
  const watch = new ResizeObserver(place);
  watch.observe(opener);
  addEventListener('resize', place);
  const end = () => {
    watch.disconnect();
    removeEventListener('resize', place);
    opener.removeEventListener('guest-closed', end);
    frame.remove();
    popup.dispose();
  };
  close.addEventListener('click', end);
  popup.element.addEventListener('close', end);
  popup.on('closed', end);
  opener.addEventListener('guest-closed', end);
  (opener.closest('main') ?? document.body).append(frame);
  place();
}

/** A twentieth of the side, unless the popup would become too small. */
function pad(size: number, least: number): number {
  const wanted = Math.min(72, Math.max(20, Math.round(size * 0.05)));
  return Math.min(wanted, Math.max(0, Math.floor((size - least) / 2)));
}
