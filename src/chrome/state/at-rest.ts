/** Starts work that nobody is waiting for, once nothing has happened in the window for a few seconds. */
import { useContext, useEffect, useState } from 'react';
import { useFirstPageThere } from './first-page.ts';
import { StateCtx } from './store-context.ts';

const REST_MS = 4000;
/** After this time, the window counts as at rest in any case, even if the user keeps opening pages. */
const LONGEST_MS = 60_000;

export function useAtRest(): boolean {
  const { getState, subscribe } = useContext(StateCtx);
  const isPageThere = useFirstPageThere();
  const [is, set] = useState(false);
  useEffect(() => {
    if (!isPageThere || is) return;
    const longest = setTimeout(() => set(true), LONGEST_MS);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const wait = () => {
      clearTimeout(timer);
      timer = setTimeout(look, REST_MS);
    };
    const look = () => (getState().tabs.some(({ loading }) => loading) ? wait() : set(true));
    const stop = subscribe(wait);
    wait();
    return () => {
      stop();
      clearTimeout(timer);
      clearTimeout(longest);
    };
  }, [isPageThere, is, getState, subscribe]);
  return is;
}
