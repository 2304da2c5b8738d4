/** Lets the page that the window opened with load before everything that nobody is waiting for. */
import { useContext, useEffect, useState } from 'react';
import type { ChromeStore } from './store.ts';
import { StateCtx, tabById } from './store-context.ts';

/** How long to wait: a page that never stops loading must not hold up the rest for good. */
const LONGEST_MS = 10_000;

let there: Promise<void> | null = null;
let isThere = false;

/** Whether the first page is there. The window looks for that only once somebody asks. */
export function useFirstPageThere(): boolean {
  const store = useContext(StateCtx);
  const [is, set] = useState(isThere);
  useEffect(() => {
    if (!is) void (there ??= firstPage(store)).then(() => set(true));
  }, [is, store]);
  return is;
}

async function firstPage({ getState, subscribe }: ChromeStore): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  let isLoading = false;
  const look = () => {
    const { tabs, activeTabId } = getState();
    const now = tabById(tabs, activeTabId)?.loading === true;
    if (isLoading && !now) resolve();
    isLoading = now;
  };
  const stop = subscribe(look);
  const timer = setTimeout(resolve, LONGEST_MS);
  look();
  await promise;
  stop();
  clearTimeout(timer);
  await new Promise((idle) => requestIdleCallback(idle, { timeout: 1000 }));
  isThere = true;
}
