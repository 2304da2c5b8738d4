/**
 * The size of a page that fills its card. New pages are told at once, because the engine tells them only after it has drawn the window
 * again.
 */
import type { PageRoom } from '../../shared/guest-wire.ts';

let room: PageRoom = { width: 0, height: 0 };

export function watchRoom(pages: HTMLElement): void {
  new ResizeObserver(([size]) => {
    const { width, height } = size!.contentRect;
    room = { width, height };
  }).observe(pages);
}

/** The size of a page. Before the first paint, the card is measured, which is fast while there is hardly anything to lay out. */
export function pageRoom(): PageRoom {
  const pages = room.width === 0 ? document.querySelector<HTMLElement>('.guests') : null;
  return pages ? { width: pages.offsetWidth, height: pages.offsetHeight } : room;
}
