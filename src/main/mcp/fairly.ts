import { setTimeout as delay } from 'node:timers/promises';

const OF_OUR_TIME = 1 / 10;
const LONGEST_MS = 1000;

/**
 * Yields a server's data at a limited rate: one that floods us has to wait, so that reading it takes only part of the main process's time.
 */
export async function* fairly(pieces: AsyncIterable<Buffer>): AsyncGenerator<Buffer, void> {
  let owed = 0;
  for await (const piece of pieces) {
    const from = performance.now();
    yield piece;
    owed += (performance.now() - from) * (1 / OF_OUR_TIME - 1);
    if (owed < 10) continue;
    await delay(Math.min(owed, LONGEST_MS));
    owed = 0;
  }
}
