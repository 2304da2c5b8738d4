/** The engine's element that shows a page inside one of our own pages. */
export type ControlledFrame = HTMLElement & { src: string };
export type NewWindowEvent = Event & {
  window: { attach(element: HTMLElement): void; discard(): void };
  targetUrl: string;
  windowOpenDisposition: string;
  initialWidth: number;
  initialHeight: number;
};

/** Name and partition must be set before the first address. */
export function makeControlledFrame(partition: string, name: string): ControlledFrame {
  const element = document.createElement('controlledframe') as ControlledFrame;
  element.setAttribute('partition', partition);
  element.setAttribute('name', name);
  for (const { take } of globalThis.quibFilters?.values() ?? []) take(element);
  return element;
}
