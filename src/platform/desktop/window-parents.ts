/** Tells the desktop whose question a window is. Then it stays over that window, and is put away and brought back with it. */
import { setTimeout as delay } from 'node:timers/promises';
import type { Window } from '../window.ts';
import type { XServer } from './x-server.ts';

const LOOKS = 40;
const LOOK_MS = 25;

/** Only its title identifies our window among the desktop's. So the title briefly contains an invisible marker. */
export async function find(server: XServer, { contents }: Pick<Window, 'contents'>): Promise<number | null> {
  const mark = Array.from({ length: 24 }, () => (Math.random() < 0.5 ? '\u200b' : '\u200c')).join('');
  try {
    for (let looks = 0; looks < LOOKS; looks++) {
      await contents.run(`document.title.includes('${mark}') || (document.title = '${mark}' + document.title)`); // it may just have changed
      const found = await server.windowNamed(mark);
      if (found !== null) return found;
      await delay(LOOK_MS);
    }
    return null;
  } finally {
    await contents.run(`document.title = document.title.replace('${mark}', '')`);
  }
}

/** Hides a window whose title contains `mark`. False if this desktop can't. */
export async function hideWindow(server: () => Promise<XServer>, mark: string): Promise<boolean> {
  const open = await server();
  for (let looks = 0; looks < LOOKS; looks++, await delay(LOOK_MS)) {
    const found = await open.windowNamed(mark);
    if (found === null) continue;
    open.withdraw(found);
    return true;
  }
  return false;
}

export function createParents(
  server: (() => Promise<XServer>) | null,
): (window: Window, parent: Window) => Promise<boolean> {
  return async (window, parent) => {
    const open = await server?.().catch(() => null); // the desktop may not support such servers
    if (!open || parent.contents.kind !== 'chrome') return false;
    const [child, owner] = await Promise.all([find(open, window), find(open, parent)]);
    if (child === null || owner === null) return false;
    open.setParent(child, owner);
    return true;
  };
}
