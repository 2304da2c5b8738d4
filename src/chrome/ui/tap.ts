import type { MouseEvent, PointerEvent } from 'react';

/** How far a finger may move during a tap. Moving farther means something else. */
const SLOP = 14;
/** How long after a finger lifts a click may still belong to the same tap. The engine sends it right after the finger lifts. */
const SAME_TAP_MS = 1000;

let down: { on: EventTarget; x: number; y: number } | null = null;
let upAt = Number.NEGATIVE_INFINITY;

/**
 * Acts when a finger lifts where it came down: sheets must not wait for the click, which comes later and goes to whatever is there by then.
 * Screen readers and keyboards send only a click.
 */
export const tap = (act: () => void) => ({
  onPointerDown({ currentTarget, clientX, clientY, isPrimary }: PointerEvent) {
    down = isPrimary ? { on: currentTarget, x: clientX, y: clientY } : null;
  },
  onPointerUp({ currentTarget, clientX, clientY, button, timeStamp }: PointerEvent) {
    const isHere = down?.on === currentTarget && Math.hypot(clientX - down.x, clientY - down.y) < SLOP;
    down = null;
    upAt = timeStamp;
    if (isHere && button === 0) act();
  },
  onClick({ detail, timeStamp }: MouseEvent) {
    if (detail === 0 || timeStamp - upAt > SAME_TAP_MS) act();
  },
});
