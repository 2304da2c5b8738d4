import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';

type LongListProps<Item> = { items: Item[]; height: number; children(item: Item): ReactNode };

/**
 * Rows of one height, of which only those in sight are drawn. The list scrolls with the panel that it stands in. A row belongs to its
 * place, not to its item: who types a search gets new words in the same rows, which is a third of the work, and who deletes by key has
 * the keyboard on the next one.
 */
export function LongList<Item>({ items, height, children }: LongListProps<Item>) {
  const list = useRef<HTMLDivElement>(null);
  const [above, setAbove] = useState(0);
  const scroller = () => list.current?.closest<HTMLElement>('.scrolls') ?? null;
  useLayoutEffect(() => {
    const box = scroller();
    const top = list.current!.getBoundingClientRect().top;
    setAbove(box ? Math.round(top - box.getBoundingClientRect().top + box.scrollTop) : 0);
  });
  const virtualizer = useVirtualizer({
    count: items.length,
    getScrollElement: scroller,
    estimateSize: () => height,
    scrollMargin: above,
    overscan: 6,
  });
  return (
    <div ref={list} className="long-list" style={{ height: items.length * height }}>
      {virtualizer.getVirtualItems().map(({ index }) => (
        <div key={index} style={{ height, transform: `translateY(${index * height}px)` }}>
          {children(items[index]!)}
        </div>
      ))}
    </div>
  );
}
