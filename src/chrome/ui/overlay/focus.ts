import { useLayoutEffect, useRef } from 'react';

/**
 * The element that had the focus when an overlay opened, a visited page included, and gets it back when the overlay goes.
 * It must be read before the overlay takes the focus, hence in the render that opens it.
 */
export function useFocusReturn(open: boolean): () => HTMLElement | false {
  const before = useRef<Element | null>(null);
  const wasOpen = useRef(false);
  if (open && !wasOpen.current) before.current = document.activeElement;
  useLayoutEffect(() => { wasOpen.current = open; }, [open]);
  return () => {
    const element = before.current;
    return element instanceof HTMLElement && element.isConnected && element !== document.body ? element : false;
  };
}

let keyboard = false;
let watching = false;

/** Whether the user's last action was a key press: a menu that opens then shows its first row as chosen. */
export const openedByKeyboard = () => keyboard;

export function watchModality(): void {
  if (watching) return;
  watching = true;
  addEventListener('keydown', () => { keyboard = true; }, true);
  addEventListener('pointerdown', () => { keyboard = false; }, true);
}
