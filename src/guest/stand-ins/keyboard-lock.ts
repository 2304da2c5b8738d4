/**
 * Games and remote desktops want Escape and the browser's shortcuts for themselves while they fill the screen. Chromium 156 refuses that to
 * embedded pages, so the window's own page keeps Escape for them, and our own script leaves them the shortcuts. Holding Escape still leaves
 * full screen.
 */
import { FULL_SCREEN_KEYS } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn } from '../stand-in.ts';

type Keyboard = { lock(keys?: string[]): Promise<void>; unlock(): void };

export function offerKeyboardLock(host: PageHost): void {
  const { Keyboard } = globalThis as { Keyboard?: { prototype: Keyboard } };
  if (!Keyboard || top !== window) return;
  standIn(Keyboard.prototype, 'lock', () => async (keys) => {
    await host.invoke(FULL_SCREEN_KEYS, [...(keys ?? [])].map(String));
  });
  standIn(
    Keyboard.prototype,
    'unlock',
    (engine) =>
      function () {
        engine.call(this);
        void host.invoke(FULL_SCREEN_KEYS, null);
      },
  );
}
