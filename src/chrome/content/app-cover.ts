/** Which dock apps are still covered because nothing of their page can be seen yet. */
import { PAGE_READY_CAP_MS, PAGE_READY_PROBE_JS } from '../../shared/page-ready-probe.ts';
import type { TabPage } from './tab-page.ts';

export type Cover = { tabId: string; frame: HTMLElement; ready: boolean };

/** Maximum time a cover stays. Timed here too, because timers in a hung page don't fire. */
const CAP_MS = PAGE_READY_CAP_MS + 500;

let covers: Cover[] = [];
const listeners = new Set<() => void>();

export const currentCovers = (): Cover[] => covers;
export function subscribeCovers(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Covers the page until it looks ready or something else is shown in its place. Returns a function that uncovers it early. */
export function coverPage(page: TabPage): () => void {
  const { tabId, frame, view } = page;
  let cap: ReturnType<typeof setTimeout> | undefined;
  const ready = () => publish(covers.map((cover) => (cover.frame === frame ? { ...cover, ready: true } : cover)));
  const end = () => {
    clearTimeout(cap);
    for (const stop of stops) stop();
    endCover(frame);
  };
  const stops = [
    view.on('dom-ready', () => {
      cap ??= setTimeout(ready, CAP_MS);
      view.run(PAGE_READY_PROBE_JS).then(ready, ready);
    }),
    view.on('stop-loading', () => {
      if (!page.shown) end(); // the page is hidden and will have drawn something by the time it is shown
    }),
    view.on('load-failed', ({ mainFrame }) => mainFrame && end()),
    view.on('crashed', end),
  ];
  publish([...covers, { tabId, frame, ready: false }]);
  return end;
}

export function endCover(frame: HTMLElement): void {
  if (covers.some((cover) => cover.frame === frame)) publish(covers.filter((cover) => cover.frame !== frame));
}

function publish(next: Cover[]): void {
  covers = next;
  for (const listener of [...listeners]) listener();
}
