/** A window whose own page hangs accepts neither clicks nor keys. So a separate window asks whether to wait or to reload it. */
import { setTimeout as delay } from 'node:timers/promises';
import type { ShellWindowContext } from '../shell/index.ts';

/** If the user chose to wait, the question returns after this long. */
const PATIENCE_MS = 30_000;

export function offerWayOut({ shell, win }: ShellWindowContext): void {
  let asking: AbortController | null = null;
  const { contents } = win;
  contents.on('unresponsive', () => {
    asking = new AbortController();
    void askUntil(asking.signal).catch(() => {}); // the window is responding again, or has closed
  });
  for (const event of ['responsive', 'destroyed'] as const) contents.on(event, () => asking?.abort());

  async function askUntil(signal: AbortSignal): Promise<void> {
    while (true) {
      const answer = await shell.platform.dialogs.messageBox({
        type: 'warning',
        message: 'This window isn’t responding',
        detail: 'You can wait, or reload it. Your tabs will come back, and you can get back most of what you typed.',
        buttons: ['Wait', 'Reload'],
        cancelId: 0,
        parent: win,
        signal,
      });
      signal.throwIfAborted();
      if (answer === 1) return contents.interrupt();
      await delay(PATIENCE_MS, null, { signal, ref: false });
    }
  }
}
