/** The engine needs some time to set up an element for a page, so the element for the next tab is created before it is needed. */
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import { bootRecord } from '../state/boot-record.ts';

/** How long after opening a page to create the next element, since the window is busy at first. */
const REST_MS = 150;

declare global {
  /** Filters that check page requests, starting with the very first one (request-filter.ts). */
  var quibFilters: Map<number, { take(element: HTMLElement): void }> | undefined;
}

let next: HTMLElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

export function makeElement(
  token: string = GUEST_NAME + crypto.randomUUID(),
  partition = bootRecord().partition,
): HTMLElement {
  const element = document.createElement('controlledframe');
  element.setAttribute('partition', partition); // name and partition must be set before the first address
  element.setAttribute('name', token);
  for (const { take } of globalThis.quibFilters?.values() ?? []) take(element);
  return element;
}

/** The element for a tab's page. If there was time, it is already in place in the document, since it must not be moved. */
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
