/**
 * Whether the user has drawn, dragged, or placed something in the page, such as a sketch, a box of a diagram, or a marker on a map. It may also
 * be someone who only moves a map, so such pages go to sleep after others, but they do.
 */
import { ownDocuments } from '../passwords/fields.ts';

declare global {
  /** For this document. Frames of the same site read this from each other. */
  var quibIsDrawnIn: boolean | undefined;
  /** For the page with these frames. */
  var quibHoldsDrawing: () => boolean;
}

const CONTROL = 'a, button, label, summary, input, select, textarea, [role=button]';
/** In pixels. */
const LEAST_DRAG = 10;
/** How long a page may take to put something where the user has clicked. */
const PLACING_MS = 200;

export function noteDrawing(): void {
  let from: MouseEvent | null = null;
  const note = () => {
    globalThis.quibIsDrawnIn = true;
    placed.disconnect();
  };
  const placed = new MutationObserver((changes) => {
    if (changes.some(({ addedNodes }) => addedNodes.length > 0)) note();
  });
  const hear = (event: MouseEvent) => {
    if (globalThis.quibIsDrawnIn) return;
    const [target] = event.composedPath();
    const isFree = target instanceof Element && !target.closest(CONTROL);
    if (event.type === 'pointerdown') from = isFree ? event : null;
    if (!event.isTrusted || event.button !== 0 || !isFree || event.type === 'pointerdown') return;
    if (target.matches('canvas') || (from && isDrag(from, event))) note();
    else {
      placed.observe(target, { childList: true, subtree: true });
      setTimeout(() => placed.disconnect(), PLACING_MS);
    }
  };
  const options = { capture: true, passive: true };
  for (const name of ['pointerdown', 'pointerup', 'drop'] as const) addEventListener(name, hear, options);
  addEventListener('scroll', () => (from = null), options); // by its bar
  globalThis.quibHoldsDrawing = () =>
    ownDocuments().some(({ defaultView }) => (defaultView as typeof globalThis | null)?.quibIsDrawnIn);
}

/** Not if it selects text. */
const isDrag = (from: MouseEvent, { clientX, clientY }: MouseEvent): boolean =>
  Math.hypot(clientX - from.clientX, clientY - from.clientY) >= LEAST_DRAG && getSelection()?.isCollapsed !== false;
