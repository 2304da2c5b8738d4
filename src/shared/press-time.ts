/**
 * When something was pressed, by a clock that all documents and the main process share. The engine's own clock cannot be compared between
 * documents: each process keeps the time of day that it began with, so after the computer has slept older pages are behind newer ones
 * (seen in 156).
 */

/** How much the two clocks of a document may differ before it counts. */
const NOTICED_MS = 5;
/** If reading both clocks takes longer, the result is ignored. */
const AT_ONCE_MS = 1;

let behind = 0;

/** `at` uses the document's own clock, like the `timeStamp` of an event. */
export function sharedTime(at: number = performance.now()): number {
  const before = performance.now();
  const now = Date.now();
  const after = performance.now();
  const difference = now - performance.timeOrigin - before;
  if (after - before < AT_ONCE_MS && Math.abs(difference - behind) > NOTICED_MS) behind = difference;
  return performance.timeOrigin + at + behind;
}

/** Two documents' clocks differ by less, and setting the system time back by less causes at most that much delay. */
const AHEAD_MS = 1000;

/** The time of an earlier key press or click, for comparison. 0 if it is in the future because the system time was set back. */
export const pastTime = (time: number): number => (time < sharedTime() + AHEAD_MS ? time : 0);

/** How much the times may differ if two documents report the same key press. Nobody presses a key twice that quickly. */
export const SAME_PRESS_MS = 15;

/** Keys usually arrive within a few milliseconds. Later, a click that came before them may still be on its way. */
export const LATE_MS = 250;
