/** What opens, closes or scrolls under a pointer that rests makes the engine tell of a pointer there all the same. That is no wish for anything. */
let place = '';
let hasMoved = false;
let toldAt = 0;

/** Whether the latest news of the pointer came from the hand. */
export const pointerMoved = (): boolean => hasMoved;

/** One movement is told in several events, all of the same moment. */
function note({ screenX, screenY, timeStamp }: PointerEvent): void {
  if (timeStamp === toldAt) return;
  toldAt = timeStamp;
  const last = place;
  place = `${screenX},${screenY}`;
  hasMoved = place !== last;
}

/** Whoever asks in a listener of the window has to call this before he adds it. */
export function watchPointerMoves(): void {
  for (const type of ['pointerout', 'pointerover', 'pointermove'] as const)
    addEventListener(type, note, { capture: true, passive: true });
}
