/**
 * Games and remote desktops want Escape for themselves while they fill the screen. Chromium 156 refuses that to embedded pages, so the
 * window's own page keeps the key for them. Holding Escape still leaves full screen. Other keys stay the browser's.
 */
import { KEEP_ESCAPE } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn } from '../stand-in.ts';

type Keyboard = { lock(keys?: string[]): Promise<void>; unlock(): void };

export function offerKeyboardLock(host: PageHost): void {
  const { Keyboard } = globalThis as { Keyboard?: { prototype: Keyboard } };
  if (!Keyboard || top !== window) return;
  standIn(Keyboard.prototype, 'lock', () => async (keys) => {
    const wanted = keys && [...keys].map(String);
    host.send(KEEP_ESCAPE, !wanted || wanted.length === 0 || wanted.includes('Escape'));
  });
  standIn(
    Keyboard.prototype,
    'unlock',
    (engine) =>
      function () {
        engine.call(this);
        host.send(KEEP_ESCAPE, false);
      },
  );
}
