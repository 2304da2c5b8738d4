import type { MouseEvent, PointerEvent } from 'react';

/** How far a finger may wander. One that goes further means something else than a tap. */
const SLOP = 14;
/** How long a click may follow a finger and still belong to the same tap. The engine sends it right after the finger has gone up. */
const SAME_TAP_MS = 1000;

let down: { on: EventTarget; x: number; y: number } | null = null;
let upAt = Number.NEGATIVE_INFINITY;

/**
 * Acts when a finger goes up where it went down: sheets must not wait for the click, which comes later and to whatever lies there
 * by then. Screen readers and keyboards send a click alone.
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
