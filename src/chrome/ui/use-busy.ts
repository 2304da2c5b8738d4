import { useEffect, useState } from 'react';

/** A page that never finishes loading stops looking busy after this long. */
export const BUSY_MAX_MS = 30_000;

export function useBusy(loading: boolean): boolean {
  const [expired, setExpired] = useState(false);
  useEffect(() => {
    setExpired(false);
    if (!loading) return;
    const timer = setTimeout(() => setExpired(true), BUSY_MAX_MS);
    return () => clearTimeout(timer);
  }, [loading]);
  return loading && !expired;
}
