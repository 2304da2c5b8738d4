import { type RefObject, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/** The range that is drawn changes in steps of this many pixels, and reaches this far beyond what is in sight. */
const STEP = 150;

/** Which part of a long list is worth drawing, in pixels from its top. The list shares its scroller with others, whose height changes. */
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
    const scrolled = () => flushSync(look); // drawn at once, or the next picture would have a gap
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

/** Which rows are worth drawing in a list whose rows have one height: the first one, and the one after the last. */
export function useRowsInSight(list: RefObject<HTMLElement | null>, count: number, height: number): [number, number] {
  const { top, bottom } = useInSight(list);
  const last = Math.min(count, Math.ceil(bottom / height));
  return [Math.max(0, Math.min(last, Math.floor(top / height))), last];
}
