/**
 * Pages that the developer tools have paused. Such a page still runs scripts for others, but settles no promises, and leaves every key to
 * the engine.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Send } from './connection.ts';

/** A page that hangs answers nothing, however long we wait. */
const SILENCE_MS = 1000;

export function isPaused(send: Send): Promise<boolean> {
  // Any other page answers the first one first.
  const settles = send('Runtime.evaluate', { expression: '0', awaitPromise: true }).then(() => false);
  const runs = send('Runtime.evaluate', { expression: '0' }).then(() => true);
  return Promise.race([settles, runs, delay(SILENCE_MS, false, { ref: false })]).catch(() => false); // the page is gone
}

/** Ends the pause, and the script that was paused. */
export async function endPause(send: Send): Promise<void> {
  const steps = [
    send('Debugger.enable'),
    send('Debugger.resume', { terminateOnResume: true }),
    send('Debugger.disable'),
  ];
  await Promise.allSettled(steps); // the page may be gone, or someone else may have resumed it
}
