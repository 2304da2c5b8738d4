import { type ReactNode, useRef } from 'react';
import { useRowsInSight } from './in-sight.ts';
import './ui.css';

type LongListProps<Item> = { items: Item[]; height: number; children(item: Item): ReactNode };

/**
 * Rows of one height, of which only those in sight are drawn. The list scrolls with what it stands in. A row belongs to its
 * place, not to its item: who types a search gets new words in the same rows, which is a third of the work, and who deletes by key has
 * the keyboard on the next one.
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
