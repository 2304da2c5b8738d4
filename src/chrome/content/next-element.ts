/** The engine needs some time to set up an element for a page, so the element for the next tab is created before it is needed. */
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import { bootRecord } from '../state/boot-record.ts';

/** How long after the opening of a page the next element is made: at first the window has other things to do. */
const REST_MS = 150;

declare global {
  /** Filters that judge the requests of pages, from the first one on (request-filter.ts). */
  var quibFilters: Map<number, { take(element: HTMLElement): void }> | undefined;
}

let next: HTMLElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

export function makeElement(
  token: string = GUEST_NAME + crypto.randomUUID(),
  partition = bootRecord().partition,
): HTMLElement {
  const element = document.createElement('controlledframe');
  element.setAttribute('partition', partition); // name and partition must stand before the first address
  element.setAttribute('name', token);
  for (const { take } of globalThis.quibFilters?.values() ?? []) take(element);
  return element;
}

/** The element for a tab's page. When there was time, it is in its place in the document already, since it must not be moved. */
export function takeElement(): HTMLElement {
  const element = next?.isConnected ? next : makeElement();
  next = null;
  prepareNext();
  return element;
}

export function prepareNext(): void {
  clearTimeout(timer);
  timer = setTimeout(() => requestIdleCallback(prepare), REST_MS);
}

function prepare(): void {
  const place = document.querySelector('.guests');
  if (next || !place) return;
  next = makeElement();
  const frame = document.createElement('div');
  frame.className = 'next-frame';
  frame.append(next);
  place.append(frame);
}
