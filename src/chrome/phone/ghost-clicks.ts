/**
 * After a finger is lifted, the engine also sends mouse events to whatever is in that place by then. After a tap that closes a sheet,
 * they would click what was below it.
 */
export const GHOST_CLICK_WINDOW_MS = 1000;
const COMPAT_MOUSE_EVENTS = ['mousedown', 'mouseup', 'click'] as const;

type Touch = { element: EventTarget | null; at: number };

export const isGhostCompatMouse = (touch: Touch | null, now: number, windowMs = GHOST_CLICK_WINDOW_MS): boolean =>
  touch?.element instanceof Node && now - touch.at <= windowMs && !touch.element.isConnected;

export function installGhostClickGuard(
  target: EventTarget = document,
  now: () => number = Date.now,
  windowMs = GHOST_CLICK_WINDOW_MS,
): () => void {
  /**
   * What the finger touched last. That element may be gone before the finger lifts, like the backdrop of a sheet, and then no event reports
   * the release.
   */
  let touched: Touch | null = null;
  const listening = new AbortController();
  const hear = (name: string, listener: (event: Event) => void) =>
    target.addEventListener(name, listener, { capture: true, signal: listening.signal });
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const touch = (event: Event) => {
    touched = (event as PointerEvent).pointerType === 'mouse' ? null : { element: event.target, at: now() };
  };

  /** A menu opened by a long press is under the same finger. */
  const isElsewhere = ({ target: pressed }: Event) =>
    touched !== null &&
    now() - touched.at <= windowMs &&
    touched.element instanceof Node &&
    pressed instanceof Node &&
    !touched.element.contains(pressed) &&
    !pressed.contains(touched.element);

  hear('pointerdown', touch);
  hear('pointerup', (event) => {
    if (isGhostCompatMouse(touched, now(), Number.POSITIVE_INFINITY)) swallow(event);
    else touch(event);
  });
  for (const name of COMPAT_MOUSE_EVENTS)
    hear(name, (event) => {
      if ((event as MouseEvent).detail === 0) return; // a click from a screen reader or the keyboard
      if (isGhostCompatMouse(touched, now(), windowMs) || isElsewhere(event)) swallow(event);
    });
  return () => listening.abort();
}
