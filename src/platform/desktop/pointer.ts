/** The pointer's place on the screen, asked of the X server: pages only learn of it while it is over them. */
import type { Point } from '../window.ts';
import type { XServer } from './x-server.ts';

/**
 * Reports the pointer's position, in the units of window bounds; `scale` is the number of pixels per unit. Null if there is no local X
 * server or it does not answer.
 */
export function createPointer(
  scale: () => number,
  server: (() => Promise<XServer>) | null,
): () => Promise<Point | null> {
  return async () => {
    const place = await server?.()
      .then((open) => open.pointer())
      .catch(() => null);
    return place ? { x: Math.round(place.x / scale()), y: Math.round(place.y / scale()) } : null;
  };
}
