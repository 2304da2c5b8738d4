import {
  createContext,
  type RefObject,
  useContext,
  useEffect,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from 'react';

export const SLIDE_MS = 160;
const SETTLE_MS = SLIDE_MS + 90;
const HOLD_MS = { enter: 340, exit: 300 };

/** True while the sidebar slides in or out: its contents show no hover effects then. */
const SlidingContext = createContext(false);
export const ChromeTransitionProvider = SlidingContext;
export const useChromeTransitioning = (): boolean => useContext(SlidingContext);

export function useSlideFlag(revealed: boolean): boolean {
  const [sliding, setSliding] = useState(false);
  const first = useRef(true);
  useLayoutEffect(() => {
    if (first.current) {
      first.current = false;
      return;
    }
    setSliding(true);
    const timer = setTimeout(() => setSliding(false), SETTLE_MS);
    return () => clearTimeout(timer);
  }, [revealed]);
  return sliding;
}

type Mark = '' | 'enter' | 'exit';
export type TransitionRow<T> = { item: T; cls: Mark };
type Item = { id: string };

/** The rows to draw: existing ones, new ones marked "enter", and removed ones in their old places, marked "exit". */
export function stepRows<T extends Item>(previous: TransitionRow<T>[], items: T[]): TransitionRow<T>[] {
  const before = new Map(previous.map((row) => [row.item.id, row]));
  const rows = items.map((item): TransitionRow<T> => {
    const old = before.get(item.id);
    if (old?.item === item && old.cls !== 'exit') return old;
    return { item, cls: !old ? 'enter' : old.cls === 'exit' ? '' : old.cls };
  });
  const now = new Set(items.map((item) => item.id));
  previous.forEach((row, index) => {
    if (!now.has(row.item.id)) rows.splice(Math.min(index, rows.length), 0, { item: row.item, cls: 'exit' });
  });
  return rows;
}

const atRest = <T,>(items: T[]): TransitionRow<T>[] => items.map((item) => ({ item, cls: '' }));

/** Lets the rows of a list pop in and shrink away. Nothing is animated while this is disabled, and after `resetKey` has changed. */
export function useListTransition<T extends Item>(
  items: T[],
  enabled = true,
  resetKey: unknown = null,
): TransitionRow<T>[] {
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const timers = useRef(new Map<string, ReturnType<typeof setTimeout>>());
  // The rows are computed during render: an effect would render thousands of rows twice for each change.
  const shown = useRef<{ items: T[]; rows: TransitionRow<T>[]; enabled: boolean; resetKey: unknown }>(null);
  const last = shown.current;
  if (!last || last.items !== items || last.enabled !== enabled || last.resetKey !== resetKey) {
    const moves = last && enabled && last.resetKey === resetKey;
    shown.current = { items, rows: moves ? stepRows(last.rows, items) : atRest(items), enabled, resetKey };
  }
  const { rows } = shown.current!;

  useEffect(() => {
    // One timer for all rows added or removed together: there may be thousands.
    for (const cls of ['enter', 'exit'] as const) {
      const names = rows
        .filter((row) => row.cls === cls)
        .map(({ item }) => `${cls}:${item.id}`)
        .filter((name) => !timers.current.has(name));
      if (names.length === 0) continue;
      const done = new Set(names);
      const timer = setTimeout(() => {
        for (const name of names) timers.current.delete(name);
        const isDone = (row: TransitionRow<T>) => row.cls === cls && done.has(`${cls}:${row.item.id}`);
        const now = shown.current!;
        const next =
          cls === 'exit'
            ? now.rows.filter((row) => !isDone(row))
            : now.rows.map((row) => (isDone(row) ? { ...row, cls: '' as const } : row));
        shown.current = { ...now, rows: next };
        draw();
      }, HOLD_MS[cls]);
      for (const name of names) timers.current.set(name, timer);
    }
  }, [rows]);
  useEffect(() => {
    const running = timers.current;
    return () => {
      for (const timer of running.values()) clearTimeout(timer);
    };
  }, []);
  return rows;
}

/** False until a list has been filled for the first time, which is part of the window's start rather than a change. */
export function useFilledBefore(filled: boolean): boolean {
  const [before, setBefore] = useState(false);
  useEffect(() => {
    if (filled) setBefore(true);
  }, [filled]);
  return before;
}

/** Lets items that have moved slide from their old place to the new one. */
export function useFlip(
  container: RefObject<HTMLElement | null>,
  selector: string,
  key: string,
  active: boolean,
): void {
  const places = useRef(new Map<string, DOMRect>());
  useLayoutEffect(() => {
    const items = [...(container.current?.querySelectorAll<HTMLElement>(selector) ?? [])];
    for (const item of items) item.style.transition = item.style.transform = '';
    const fresh = new Map(items.map((item) => [item.dataset.dragId ?? '', item.getBoundingClientRect()]));
    let moved = false;
    if (active) {
      for (const item of items) {
        const was = places.current.get(item.dataset.dragId ?? '');
        const is = fresh.get(item.dataset.dragId ?? '');
        if (!was || !is || (was.left === is.left && was.top === is.top)) continue;
        item.style.transform = `translate(${was.left - is.left}px, ${was.top - is.top}px)`;
        moved = true;
      }
    }
    places.current = fresh;
    if (!moved) return;
    const frame = requestAnimationFrame(() => {
      for (const item of items) {
        item.style.transition = 'transform .16s cubic-bezier(.2,.8,.2,1)';
        item.style.transform = '';
      }
    });
    return () => cancelAnimationFrame(frame);
  }, [key, active, container, selector]);
}
