/**
 * Opens a small window from the page of another one. To a window that it opens by itself the engine (156) gives the size of the
 * last one, and lets it fill the screen where that did, until it is told otherwise: a second on a slow machine.
 */
import type { Rect } from '../window.ts';
import type { Page } from './page.ts';
import type { Target } from './page-link.ts';

/** The page that opens a window, and the window's position on the screen. */
export type Opener = { page: Page; place: Rect };

/** The engine's thin borders on the left and right, which it does not include in the width. */
const EDGES = 8;

/** The opener is blocked until the new page is resumed, so we don't wait for its answer. */
export async function openFrom({ connection, sessionId }: Target, path: string, place: Rect): Promise<void> {
  const { x, y, width, height } = place;
  const size = `left=${x},top=${y},width=${width - EDGES},height=${height - EDGES}`;
  const expression = `void open('/${path}', '_blank', 'popup,noopener,${size}')`;
  void connection.send('Runtime.evaluate', { expression, userGesture: true }, sessionId);
}
