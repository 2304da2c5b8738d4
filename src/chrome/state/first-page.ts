/** Lets the page that the window opened with load before everything that nobody is waiting for. */
import { useContext, useEffect, useState } from 'react';
import type { ChromeStore } from './store.ts';
import { StateCtx, tabById } from './store-context.ts';

/** How long to wait: a page that never stops loading must not delay the rest forever. */
const LONGEST_MS = 10_000;

let there: Promise<void> | null = null;
let isThere = false;

/** Whether the first page has loaded. The window checks that only once it is asked. */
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
