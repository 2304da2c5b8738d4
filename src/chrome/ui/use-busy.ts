import { useEffect, useState } from 'react';

/**
 * How long a page must load before it looks busy. Most pages load before anyone wonders whether something is happening, and a spinning icon
 * slows down their load.
 */
const BUSY_AFTER_MS = 400;
/** A page that never finishes loading stops looking busy after this long. */
const BUSY_MAX_MS = 30_000;

export function useBusy(loading: boolean): boolean {
  const [busy, setBusy] = useState(false);
  useEffect(() => {
    if (!loading) return;
    const timers = [setTimeout(() => setBusy(true), BUSY_AFTER_MS), setTimeout(() => setBusy(false), BUSY_MAX_MS)];
    return () => {
      for (const timer of timers) clearTimeout(timer);
      setBusy(false);
    };
  }, [loading]);
  return loading && busy;
}
