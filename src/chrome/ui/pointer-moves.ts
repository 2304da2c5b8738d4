/**
 * Tells movements of the hand from others. When something opens, closes, or scrolls under a resting pointer, the engine reports a
 * pointer there too, although the user did nothing.
 */
let place = '';
let hasMoved = false;
let toldAt = 0;

/** Whether the latest pointer event came from the user's hand, and not in the middle of a drag. */
export const pointerMoved = (): boolean => hasMoved;

/** Notes where the pointer is. One movement causes several events with the same timestamp. */
function note({ screenX, screenY, buttons, timeStamp }: PointerEvent): void {
  if (timeStamp === toldAt) return;
  toldAt = timeStamp;
  const last = place;
  place = `${screenX},${screenY}`;
  hasMoved = place !== last && buttons === 0;
}

/** Call this before adding a listener to the window that uses `pointerMoved`. */
export function watchPointerMoves(): void {
  for (const type of ['pointerout', 'pointerover', 'pointermove'] as const)
    addEventListener(type, note, { capture: true, passive: true });
}
