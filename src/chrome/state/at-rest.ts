/** What nobody waits for begins once nothing has happened in the window for some seconds. */
import { useContext, useEffect, useState } from 'react';
import { useFirstPageThere } from './first-page.ts';
import { StateCtx } from './store-context.ts';

const REST_MS = 4000;
/** Whoever opens page after page gets it as well. */
const LONGEST_MS = 60_000;

export function useAtRest(): boolean {
  const { subscribe } = useContext(StateCtx);
  const isPageThere = useFirstPageThere();
  const [is, set] = useState(false);
  useEffect(() => {
    if (!isPageThere || is) return;
    const rests = () => set(true);
    const longest = setTimeout(rests, LONGEST_MS);
    let timer = setTimeout(rests, REST_MS);
    const stop = subscribe(() => {
      clearTimeout(timer);
      timer = setTimeout(rests, REST_MS);
    });
    return () => {
      stop();
      clearTimeout(timer);
      clearTimeout(longest);
    };
  }, [isPageThere, is, subscribe]);
  return is;
}
