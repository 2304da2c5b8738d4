/** Opens the windows of `src/windows`. Like questions they are small windows, which no page can draw, script or cover. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { OpenOwnWindow } from '../own-window.ts';
import type { SmallWindow, SmallWindowOptions } from '../window.ts';

/** The engine's border around the page. */
export const EDGE = 8;

type Listener = (...details: never[]) => void;

export function createOwnWindows(
  openSmall: (options: SmallWindowOptions) => Promise<SmallWindow>,
  dist: string,
): OpenOwnWindow {
  return async (name, { given, parent, ...look }) => {
    const read = (kind: string) => readFileSync(join(dist, 'windows', `${name}.${kind}`), 'utf8');
    const window = await openSmall({
      ...look,
      parent: parent && !parent.destroyed ? parent : null,
      body: read('html'),
      style: read('css'),
      script: `${read('js')}
        pageScript({
          given: ${JSON.stringify(given)},
          say: (name, ...details) => send('say', name, ...details),
          on,
          close: (...answer) => send(answer.length ? 'answer' : 'close-window', ...answer),
        });`,
    });
    const answer = Promise.withResolvers<unknown>();
    const listeners = new Map<string, Listener>();
    let early: [string, ...never[]][] = []; // messages sent before the opener could add a listener
    const close = (...given: unknown[]) => {
      answer.resolve(given[0] ?? null);
      window.close();
    };
    window.on('closed', () => answer.resolve(null));
    window.onMessage((channel, ...details) => {
      if (channel === 'answer') return close(...details);
      if (channel !== 'say') return;
      const [said, ...rest] = details as [string, ...never[]];
      const listener = listeners.get(said);
      if (listener) listener(...rest);
      else early.push([said, ...rest]);
    });
    return {
      window,
      answer: answer.promise,
      on(said, listener) {
        const hear = listener as unknown as Listener;
        listeners.set(said, hear);
        const now = early.filter(([other]) => other === said);
        early = early.filter((other) => !now.includes(other));
        for (const [, ...details] of now) hear(...details);
      },
      say: (name, ...details) => window.send(name, ...details),
      close,
      fit: (pixels, { least, most }) =>
        window.setBounds({ height: Math.min(most, Math.max(least, Number(pixels) || 0)) + EDGE }),
    };
  };
}
