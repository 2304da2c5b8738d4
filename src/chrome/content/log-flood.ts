/**
 * Chromium 156 passes every line that a page logs through its main thread to this document. An endless loop that logs would stop the whole
 * browser within a second and fill its memory.
 */
const FLOOD = 5000;
const WITHIN_MS = 1000;
/** The lines that have piled up still arrive for this long. */
const DRAIN_MS = 20_000;

/** Calls `stop` if the page in `element` logs more than the browser can take. */
export function watchLog(element: HTMLElement, stop: () => void): void {
  let lines = 0;
  let since = Number.NEGATIVE_INFINITY;
  element.addEventListener('consolemessage', () => {
    const now = performance.now();
    if (now < since) return;
    if (now - since > WITHIN_MS) [lines, since] = [0, now];
    if (++lines < FLOOD) return;
    [lines, since] = [0, now + DRAIN_MS];
    stop();
  });
}
