import { type RefObject, useLayoutEffect, useState } from 'react';

export type Rect = { x: number; y: number; width: number; height: number };
export type Anchor = { kind: 'element'; ref: RefObject<Element | null> } | { kind: 'rect'; rect: Rect };
export type Side = 'top' | 'bottom' | 'left' | 'right';
export type Align = 'start' | 'center' | 'end';

export const pointAnchor = (x: number, y: number): Anchor => ({ kind: 'rect', rect: { x, y, width: 0, height: 0 } });

/**
 * The anchor as the positioning code needs it: an element, which may be re-created in the meantime, or something that can be measured like
 * one.
 */
export function useAnchor(anchor: Anchor) {
  const [element, setElement] = useState<Element | null>(null);
  useLayoutEffect(() => setElement(anchor.kind === 'element' ? anchor.ref.current : null));
  if (anchor.kind === 'element') return element;
  const { x, y, width, height } = anchor.rect;
  return { getBoundingClientRect: () => new DOMRect(x, y, width, height) };
}
