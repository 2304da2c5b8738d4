/*
 * Turns a press on a grid item into a drag that works out a new order from the pointer's position
 * at each move. The hook moves no elements itself: it returns the previewed IDs for the caller to
 * draw, and hands over the final order once, when a drag ends without being cancelled. A lifted
 * copy follows the pointer meanwhile.
 */
import { type PointerEvent as ReactPointerEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { heedFingers, isBeforeCell, liftCopy, trackPress } from './drag.ts';

type Options = {
  containerRef: RefObject<HTMLElement | null>;
  /** A selector that finds the draggable items; each has its ID in `data-drag-id`. */
  itemSelector: string;
  onReorder(ids: string[]): void;
  onLongPress?(id: string, x: number, y: number): void;
  onTap?(id: string): void;
};

/** Grid items that can be dragged into a new order, which the others preview during the drag. */
export function useDragReorder({ containerRef, itemSelector, onReorder, onLongPress, onTap }: Options) {
  const [dragId, setDragId] = useState<string | null>(null);
  const [previewIds, setPreviewIds] = useState<string[] | null>(null);
  // The handlers of a press belong to the render in which it began and would see an old state, so
  // the newest order is also kept here.
  const preview = useRef<string[] | null>(null);
  useEffect(() => heedFingers(containerRef.current), [containerRef]);

  const onPointerDown = (event: ReactPointerEvent<HTMLElement>, id: string) => {
    if (event.button !== 0 || !event.isPrimary) return;
    const element = event.currentTarget;
    let copy: ReturnType<typeof liftCopy> | undefined;
    trackPress(event.nativeEvent, {
      onStart() {
        copy = liftCopy(element, event.clientX, event.clientY);
        setDragId(id);
      },
      onMove(move) {
        copy?.move(move.clientX, move.clientY);
        const order = orderAt(containerRef.current, itemSelector, id, move.clientX, move.clientY);
        if (!preview.current || !sameOrder(preview.current, order)) setPreviewIds((preview.current = order));
      },
      onEnd(cancelled) {
        // Without any move there is no order yet, and nothing is reported.
        if (!cancelled && preview.current) onReorder(preview.current);
        copy?.drop();
        preview.current = null;
        setDragId(null);
        setPreviewIds(null);
      },
      onLongPress: (x, y) => onLongPress?.(id, x, y),
      onTap: () => onTap?.(id),
    });
  };
  return { dragId, previewIds, onPointerDown };
}

function orderAt(container: HTMLElement | null, selector: string, id: string, x: number, y: number): string[] {
  const items = [...(container?.querySelectorAll<HTMLElement>(selector) ?? [])];
  const others = items.filter((item) => item.dataset.dragId !== id);
  const index = others.findIndex((item) => isBeforeCell(item.getBoundingClientRect(), x, y));
  // The index counts the other items only: dragging c before b in "a b c" gives index 1 among "a
  // b", hence "a c b". If no cell follows the pointer, the item goes last.
  return others.map((item) => item.dataset.dragId ?? '').toSpliced(index < 0 ? others.length : index, 0, id);
}

export const sameOrder = (a: string[], b: string[]): boolean =>
  a.length === b.length && a.every((id, index) => id === b[index]);
