import { setTimeout as delay } from 'node:timers/promises';

const OF_OUR_TIME = 1 / 10;
const LONGEST_MS = 1000;

/**
 * What a server sends, piece by piece, as fast as it may: one that floods us waits, so that reading it never takes more than a part
 * of the main process's time.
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
