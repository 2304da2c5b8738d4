/**
 * When something was pressed, by a clock that all documents and the main process share. The engine's own clock cannot be compared between
 * documents: each process keeps the time of day that it began with, so after the computer has slept older pages are behind newer ones
 * (seen in 156).
 */

/** So much the two clocks of a document may differ before that counts. */
const NOTICED_MS = 5;
/** Whoever was held up between two looks at the clocks learns nothing from them. */
const AT_ONCE_MS = 1;

let behind = 0;

/** `at` is of the document's own clock, like the `timeStamp` of an event. */
export function sharedTime(at: number = performance.now()): number {
  const before = performance.now();
  const now = Date.now();
  const after = performance.now();
  const difference = now - performance.timeOrigin - before;
  if (after - before < AT_ONCE_MS && Math.abs(difference - behind) > NOTICED_MS) behind = difference;
  return performance.timeOrigin + at + behind;
}

/** Clocks of two documents differ by less, and whoever sets the time of day back by less waits that long at most. */
const AHEAD_MS = 1000;

/** The time of an earlier press, to be compared with later ones. 0 when it lies ahead: the time of day was set back since. */
export const pastTime = (time: number): number => (time < sharedTime() + AHEAD_MS ? time : 0);

/** How far apart the times of one press may be that two documents tell. Nobody presses one key twice within so little. */
export const SAME_PRESS_MS = 15;
