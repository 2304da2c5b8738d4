import { host } from '#host';
import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import {
  type DragEvent,
  type KeyboardEvent,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { UNGROUPED_SECTION } from '../../shared/chrome-config.ts';
import { parseTabWindowDragPayload, TAB_WINDOW_DRAG_TYPE } from '../../shared/tab-transfer.ts';
import { tabById, useGetState, useStore } from '../state/store-context.ts';
import { type Load, useMetrics } from '../ui/metrics.ts';
import { isNewlyActive } from '../state/scroll-place.ts';
import { type Line, linesHeight, SLOT, type TabSection } from './tab-lines.ts';

export type Scroll = {
  items: { index: number }[];
  /** Brings a line into view, as little as needed. */
  to(index: number): void;
  /** Keeps a line in the document while it has the focus, wherever the list scrolls. */
  hold: RefObject<string | null>;
};

/** The lines worth drawing. The list shares its scroller with what stands above it, whose height changes. */
export function useVisibleLines(list: RefObject<HTMLElement | null>, lines: Line[]): Scroll {
  const [margin, setMargin] = useState(0);
  const hold = useRef<string | null>(null);
  const scrollerOf = useCallback(() => list.current?.closest<HTMLElement>('.sb-scroll') ?? null, [list]);

  useLayoutEffect(() => {
    const scroller = scrollerOf();
    if (!scroller) return;
    const measure = () => {
      const top = list.current?.getBoundingClientRect().top ?? 0;
      setMargin(Math.round(top - scroller.getBoundingClientRect().top + scroller.scrollTop));
    };
    measure();
    const observer = new ResizeObserver(measure);
    for (const child of scroller.children) observer.observe(child);
    return () => observer.disconnect();
  }, [list, scrollerOf]);

  // New functions for new lines: that is how the virtualizer learns that heights changed.
  const sizes = useMemo(
    () => ({
      getItemKey: (index: number) => lines[index]?.key ?? index,
      estimateSize: (index: number) => (lines[index + 1]?.top ?? linesHeight(lines)) - (lines[index]?.top ?? 0),
      rangeExtractor: (range: Range) => {
        const visible = defaultRangeExtractor(range);
        const held = hold.current ? lines.findIndex((line) => line.key === hold.current) : -1;
        return held < 0 || visible.includes(held) ? visible : [...visible, held].sort((a, b) => a - b);
      },
    }),
    [lines],
  );
  const virtualizer = useVirtualizer({
    count: lines.length,
    getScrollElement: scrollerOf,
    scrollMargin: margin,
    overscan: 8,
    ...sizes,
  });
  return {
    items: virtualizer.getVirtualItems(),
    to: (index) => virtualizer.scrollToIndex(index, { align: 'auto' }),
    hold,
  };
}

/** One stop for the Tab key; the arrow keys go through sections and tabs. */
export function useArrowKeys(list: RefObject<HTMLElement | null>, lines: Line[], scroll: Scroll) {
  const activeTabId = useStore((state) => state.activeTabId);
  const shown = scroll.items.flatMap(({ index }) => {
    const line = lines[index];
    return line?.kind === 'tabs' ? line.ids : [];
  });
  const stop = activeTabId && shown.includes(activeTabId) ? activeTabId : shown.find((id) => id !== SLOT);

  const onKeyDown = (event: KeyboardEvent) => {
    const buttons = (line: Element | null | undefined) => [
      ...(line?.querySelectorAll<HTMLElement>('.hit, .section-toggle, .new-tab') ?? []),
    ];
    const lineElement = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-line]') : null;
    const from = lines.findIndex((line) => line.key === lineElement?.dataset.line);
    if (from < 0) return;
    const row = buttons(lineElement);
    const column = row.indexOf(event.target as HTMLElement);
    if (event.key === 'ArrowLeft' || event.key === 'ArrowRight') {
      row[column + (event.key === 'ArrowLeft' ? -1 : 1)]?.focus();
      return;
    }
    const to = { ArrowUp: from - 1, ArrowDown: from + 1, Home: 0, End: lines.length - 1 }[event.key];
    const line = to === undefined ? undefined : lines[to];
    if (to === undefined || !line) return;
    event.preventDefault();
    flushSync(() => {
      scroll.hold.current = line.key;
      scroll.to(to);
    });
    requestAnimationFrame(() => {
      const next = buttons(list.current?.querySelector(`[data-line="${CSS.escape(line.key)}"]`));
      (next[Math.max(0, column)] ?? next.at(-1))?.focus({ preventScroll: true });
    });
  };
  return { onKeyDown, isTabStop: (id: string) => id === stop };
}

/** The active tab is never hidden in a closed section or beyond the edge of the list. */
export function useFollowActive(
  activeTabId: string | null,
  lines: Line[],
  scroll: Scroll,
  expand: (sectionKey: string) => void,
): void {
  const getState = useGetState();
  const latest = useRef({ lines, scroll, expand });
  useLayoutEffect(() => {
    latest.current = { lines, scroll, expand };
  });
  useEffect(() => {
    const tab = tabById(getState().tabs, activeTabId);
    if (!tab || !isNewlyActive('sb-scroll', tab.id) || tab.app) return;
    latest.current.expand(tab.group ?? UNGROUPED_SECTION);
    const frame = requestAnimationFrame(() => {
      const index = latest.current.lines.findIndex((line) => line.kind === 'tabs' && line.ids.includes(tab.id));
      if (index >= 0) latest.current.scroll.to(index);
    });
    return () => cancelAnimationFrame(frame);
  }, [activeTabId, getState]);
}

export function useLoads(on: boolean): Map<string, Load> | null {
  const metrics = useMetrics(on);
  return useMemo(() => metrics && new Map(metrics.views.map((view) => [view.tabId, view])), [metrics]);
}

export function memoryOf(section: TabSection, loads: Map<string, Load>): string | undefined {
  const total = section.members.reduce((sum, id) => sum + (loads.get(id)?.memMb ?? 0), 0);
  return total > 0 ? `${total}MB` : undefined;
}

/** Takes a tab that is dragged here from another window. */
export function useWindowDrop() {
  const [over, setOver] = useState(false);
  const carries = (event: DragEvent) => event.dataTransfer.types.includes(TAB_WINDOW_DRAG_TYPE);
  const handlers = {
    onDragEnter: (event: DragEvent) => {
      if (carries(event)) setOver(true);
    },
    onDragOver(event: DragEvent) {
      if (!carries(event)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'link';
      setOver(true);
    },
    onDragLeave(event: DragEvent) {
      if (!(event.relatedTarget instanceof Node) || !event.currentTarget.contains(event.relatedTarget)) setOver(false);
    },
    onDrop(event: DragEvent) {
      setOver(false);
      const tabId = parseTabWindowDragPayload(event.dataTransfer.getData(TAB_WINDOW_DRAG_TYPE));
      if (!tabId) return;
      event.preventDefault();
      host.desktop?.tell('show-tab-in-window', { mode: 'drag-drop', tabId });
    },
  };
  return { over, handlers };
}
