/**
 * A right click on a place that moves a window opens the engine's own menu, with commands for our own page and a list of the pages of all
 * accounts. On X11, Chromium 156 has no setting for that, and the switch that removes the menu also removes the notice that tells how to
 * leave full screen.
 */
import type { Contents } from '../contents.ts';
import type { DragPlace } from '../../shared/guest-wire.ts';
import type { Window } from '../window.ts';
import { find } from './window-parents.ts';
import type { XServer } from './x-server.ts';

/** Keeps these clicks from the engine in this window, from now until it closes. */
export function keepRightClicks(open: () => Promise<XServer>, window: Window): void {
  let shield: number | null = null;
  let wanted: { places: DragPlace[]; frame: Contents } | null = null;
  let isWorking = false;
  const work = async () => {
    if (isWorking) return;
    isWorking = true;
    try {
      while (wanted) {
        const { places, frame } = wanted;
        const server = await open();
        // If the engine was started again, the window is another one to the desktop.
        if (shield === null || !(await server.isThere(shield))) {
          const id = await find(server, { contents: frame });
          if (id === null) return; // not shown yet
          shield = await server.shieldFromRightClicks(id);
        }
        await server.shape(shield, places);
        if (wanted.places === places) wanted = null;
      }
    } catch {
      // just closed, or the desktop has no such server
    } finally {
      isWorking = false;
    }
  };
  window.on('drag-places', (places, frame) => {
    wanted = { places, frame };
    void work();
  });
  for (const shown of ['show', 'focus', 'restore'] as const) window.on(shown, () => void work());
}
