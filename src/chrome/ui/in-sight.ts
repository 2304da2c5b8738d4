import { type RefObject, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/** The drawn range changes in steps of this many pixels, and extends this far beyond the visible part. */
const STEP = 150;

/** Which part of a long list to draw, in pixels from its top. The list shares its scroller with others, whose height changes. */
export function useInSight(list: RefObject<HTMLElement | null>): { top: number; bottom: number } {
  const [part, setPart] = useState({ top: 0, bottom: 0 });
  useLayoutEffect(() => {
    const scroller = list.current?.closest('.scrolls');
    if (!scroller) return;
    const look = () => {
      const start = scroller.getBoundingClientRect().top - (list.current?.getBoundingClientRect().top ?? 0);
      const top = (Math.floor(start / STEP) - 1) * STEP;
      const bottom = (Math.ceil((start + scroller.clientHeight) / STEP) + 1) * STEP;
      setPart((now) => (now.top === top && now.bottom === bottom ? now : { top, bottom }));
    };
    const scrolled = () => flushSync(look); // draw immediately, or the next paint would have a gap
    look();
    const observer = new ResizeObserver(look);
    for (const element of [scroller, ...scroller.children]) observer.observe(element);
    scroller.addEventListener('scroll', scrolled, { passive: true });
    return () => {
      observer.disconnect();
      scroller.removeEventListener('scroll', scrolled);
    };
  }, [list]);
  return part;
}

/** Which rows to draw in a list whose rows all have the same height: the first one, and the one after the last. */
export function useRowsInSight(list: RefObject<HTMLElement | null>, count: number, height: number): [number, number] {
  const { top, bottom } = useInSight(list);
  const last = Math.min(count, Math.ceil(bottom / height));
  return [Math.max(0, Math.min(last, Math.floor(top / height))), last];
}
