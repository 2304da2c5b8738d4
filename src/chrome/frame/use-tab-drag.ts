import { type PointerEvent, type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { moveTabToGroupAt, selectTab } from '../state/app-model.ts';
import { type DropTarget, heedFingers, liftCopy, trackPress } from '../ui/drag.ts';
import { useDock } from '../ui/use-dock.ts';
import { dropAt, type Line, type TabSection } from './tab-lines.ts';

const EXPAND_AFTER_MS = 550;
const SCROLL_BAND = 52;
/** Enough time to drop a tab between the first or last visible ones. */
const SCROLL_AFTER_MS = 500;

export type TabDrag = { tabId: string; target: DropTarget | null };

type Options = {
  list: RefObject<HTMLElement | null>;
  /** The list as currently drawn. */
  lines: RefObject<Line[]>;
  expand(sectionKey: string): void;
  openMenu(tabId: string, x: number, y: number, touch: boolean): void;
};

/** Drags a tab through the list: others make room, the list scrolls at its ends, collapsed sections open. */
export function useTabDrag({ list, lines, expand, openMenu }: Options) {
  const [drag, setDrag] = useState<TabDrag | null>(null);
  const change = useDock();
  useEffect(() => heedFingers(list.current), [list]);
  const latest = useRef({ expand, openMenu });
  useEffect(() => {
    latest.current = { expand, openMenu };
  });

  const press = useCallback(
    (down: PointerEvent<HTMLElement>, tabId: string) => {
      if (down.button !== 0 || !down.isPrimary) return;
      const row = down.currentTarget;
      const hover = expandOnHover((key) => latest.current.expand(key));
      let copy: ReturnType<typeof liftCopy> | undefined;
      let pointer = { x: down.clientX, y: down.clientY };
      let target: DropTarget | null = null;
      let frame = 0;
      /** When the pointer came to an end of the list. */
      let atEndSince = performance.now();

      const preview = () => {
        const box = list.current?.getBoundingClientRect();
        if (!box) return;
        const drop = dropAt(lines.current, tabId, (pointer.x - box.left) / box.width, pointer.y - box.top);
        hover.over(drop.head);
        if (target?.group === drop.target.group && target.beforeId === drop.target.beforeId) return;
        target = drop.target;
        setDrag({ tabId, target });
      };
      const scroll = () => {
        frame = requestAnimationFrame(scroll);
        const scroller = list.current?.closest('.sb-scroll');
        if (!scroller) return;
        const step = scrollStep(scroller.getBoundingClientRect(), pointer.y);
        if (step === 0) atEndSince = performance.now();
        if (performance.now() - atEndSince < SCROLL_AFTER_MS) return;
        const before = scroller.scrollTop;
        scroller.scrollTop += step;
        if (scroller.scrollTop !== before) preview();
      };
      trackPress(down.nativeEvent, {
        onStart() {
          copy = liftCopy(row, down.clientX, down.clientY);
          setDrag({ tabId, target: null });
          frame = requestAnimationFrame(scroll);
        },
        onMove(move) {
          pointer = { x: move.clientX, y: move.clientY };
          copy?.move(pointer.x, pointer.y);
          preview();
        },
        onEnd(cancelled) {
          cancelAnimationFrame(frame);
          hover.over(null);
          copy?.drop();
          const place = target;
          if (place && !cancelled) change((dock) => moveTabToGroupAt(dock, tabId, place.group, place.beforeId));
          setDrag(null);
        },
        onLongPress: (x, y) => latest.current.openMenu(tabId, x, y, true),
        onTap: () => change((dock) => selectTab(dock, tabId)),
      });
    },
    [list, lines, change],
  );
  return { drag, press };
}

function scrollStep({ top, bottom }: DOMRect, y: number): number {
  if (y < top + SCROLL_BAND) return -(Math.ceil((top + SCROLL_BAND - y) / 5) + 2);
  if (y > bottom - SCROLL_BAND) return Math.ceil((y - (bottom - SCROLL_BAND)) / 5) + 2;
  return 0;
}

function expandOnHover(expand: (key: string) => void) {
  let waiting: { key: string; timer: ReturnType<typeof setTimeout> } | null = null;
  return {
    over(section: TabSection | null) {
      if (section?.key === waiting?.key) return;
      clearTimeout(waiting?.timer);
      waiting = section?.collapsed
        ? { key: section.key, timer: setTimeout(() => expand(section.key), EXPAND_AFTER_MS) }
        : null;
    },
  };
}
