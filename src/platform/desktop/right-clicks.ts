/**
 * A right click on the row that moves a window opens the engine's own menu, with commands for our own page and a list of the pages of all
 * accounts. On X11, Chromium 156 has no setting for that, and the switch that removes the menu also removes the notice that tells how to
 * leave full screen.
 */
import type { Rect, Window } from '../window.ts';
import { find } from './window-parents.ts';
import type { XServer } from './x-server.ts';

const nothing = () => {};

/** `place` is in pixels of the screen, from the corner of the window. The last one given counts, and null ends it. */
export function createRightClickGuard(
  server: (() => Promise<XServer>) | null,
): (window: Window, place: Rect | null) => void {
  const ids = new WeakMap<Window, Promise<number | null>>();
  const ends = new WeakMap<Window, Promise<() => void>>();
  const guard = async (window: Window, place: Rect | null, last: Promise<() => void> | undefined) => {
    (await last)?.();
    if (!place || !server) return nothing;
    const open = await server();
    const search = ids.get(window) ?? find(open, window);
    ids.set(window, search);
    const id = await search;
    return id === null ? nothing : open.takeRightClicks(id, place);
  };
  return (window, place) => {
    const end = guard(window, place, ends.get(window)).catch(() => nothing); // just closed, or the desktop has no such server
    ends.set(window, end);
  };
}
