/**
 * Keeps the scroll positions of the sidebar's lists. The lists are drawn again whenever the sidebar changes its form, and are then
 * scrolled back to where they were.
 */
import { type RefObject, useLayoutEffect } from 'react';

/** Lists that remember their scroll position, by class name. */
export const LISTS = ['sb-scroll', 'rail-apps', 'strip'] as const;
type List = (typeof LISTS)[number];

const places = new Map<List, { left: number; top: number }>();
const followed = new Map<List, string | null>();

export function useScrollPlace(list: List, box: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = box.current;
    const place = places.get(list);
    if (place) element?.scrollTo({ ...place, behavior: 'instant' });
    return () => {
      if (element) places.set(list, { left: element.scrollLeft, top: element.scrollTop });
    };
  }, [list, box]);
}

/** Whether a list has yet to scroll its active item into view. */
export function isNewlyActive(list: List, id: string | null): boolean {
  const isNew = followed.get(list) !== id;
  followed.set(list, id);
  return isNew;
}

/** The active item that a list last scrolled into view. */
export const lastActive = (list: List): string | null => followed.get(list) ?? null;
