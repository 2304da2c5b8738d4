/**
 * Keeps track of a page in which the user asked for the address field or for another tab. What is typed next may still go to that page,
 * and takes longer to get here than what the frame hears itself: on a slow machine, "Enter" arrived before the address.
 */

/** A hung page never reports that it has sent everything, so wait no longer than this. */
const SILENCE_MS = 3000;

type Leaving = { toldAll: Promise<void>; end(): void; timer: ReturnType<typeof setTimeout> };
let leaving: Leaving | null = null;

/** Settles when the previous page has forwarded everything typed there. Null if nothing is missing. */
export const lettersToCome = (): Promise<void> | null => leaving?.toldAll ?? null;

export function pageIsLeft(): void {
  pageHasToldAll();
  const { promise: toldAll, resolve: end } = Promise.withResolvers<void>();
  leaving = { toldAll, end, timer: setTimeout(pageHasToldAll, SILENCE_MS) };
}

export function letterHasCome(): void {
  if (!leaving) return;
  clearTimeout(leaving.timer);
  leaving.timer = setTimeout(pageHasToldAll, SILENCE_MS);
}

export function pageHasToldAll(): void {
  clearTimeout(leaving?.timer);
  leaving?.end();
  leaving = null;
}
