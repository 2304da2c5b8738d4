import type { KeyboardEvent } from 'react';

const AXES: Record<string, [number, number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** The arrow keys move to the nearest button in their direction, whatever the layout; Home and End to the first and last. */
export function roveFocus(event: KeyboardEvent<HTMLElement>, selector: string): void {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)];
  const from = document.activeElement;
  if (!(from instanceof HTMLElement) || !items.includes(from)) return;
  const target =
    event.key === 'Home' ? items[0] : event.key === 'End' ? items.at(-1) : nearest(items, from, AXES[event.key]);
  if (!target) return;
  event.preventDefault();
  target.focus();
}

function nearest(items: HTMLElement[], from: HTMLElement, axis?: [number, number]): HTMLElement | undefined {
  if (!axis) return undefined;
  const middle = (element: HTMLElement) => {
    const box = element.getBoundingClientRect();
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  };
  const start = middle(from);
  let best: { item: HTMLElement; cost: number } | undefined;
  for (const item of items) {
    const { x, y } = middle(item);
    const along = (x - start.x) * axis[0] + (y - start.y) * axis[1];
    const aside = Math.abs((x - start.x) * axis[1]) + Math.abs((y - start.y) * axis[0]);
    if (along < 4) continue;
    const cost = along + aside * 3;
    if (!best || cost < best.cost) best = { item, cost };
  }
  return best?.item;
}
