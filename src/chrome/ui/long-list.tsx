import { type ReactNode, useRef } from 'react';
import { useRowsInSight } from './in-sight.ts';
import './ui.css';

type LongListProps<Item> = { items: Item[]; height: number; children(item: Item): ReactNode };

/**
 * Rows of equal height, of which only the visible ones are drawn. The list scrolls with its container. Rows are keyed by position, not by
 * item: typing a search puts new text in the same rows, which is a third of the work, and after deleting by key, the next row has focus.
 */
export function LongList<Item>({ items, height, children }: LongListProps<Item>) {
  const list = useRef<HTMLDivElement>(null);
  const [first, end] = useRowsInSight(list, items.length, height);
  return (
    <div ref={list} className="long-list" style={{ height: items.length * height }}>
      {items.slice(first, end).map((item, place) => {
        const index = first + place;
        return (
          <div key={index} style={{ height, transform: `translateY(${index * height}px)` }}>
            {children(item)}
          </div>
        );
      })}
    </div>
  );
}
