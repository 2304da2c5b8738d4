/** Has the main process keep what the page stores for its tab, without ever doing so while the page is loading or handles a key. */
import '../shared/quib-host.ts';
import { KEEP_STORAGE, MOST_STORED, NO_ENTRIES } from '../shared/tab-storage.ts';

const FIRST_MS = 1000;
const AGAIN_MS = 3000;
const HIDDEN_MS = 60_000;
/** A click may sign out, which must not come back even if the browser crashes right after it. */
const CLICKED_MS = 200;
/** How long we wait for a moment in which the page has nothing to do. */
const BUSY_MS = 300;
/** Pages that store a lot are read less often, since that takes a while. */
const REST_MS_PER_CHARACTER = 0.01;

declare global {
  /** Resolves once the main process has what the page stores now. */
  var quibKeepStorage: () => Promise<void>;
}

export function keepStorage(): void {
  let kept: string | null = null;
  let restsUntil = 0;
  const keep = async () => {
    const all = read();
    if (all === null) return;
    restsUntil = performance.now() + all.length * REST_MS_PER_CHARACTER;
    const items = all.length > MOST_STORED ? NO_ENTRIES : all;
    if (items === kept) return;
    const before = kept;
    kept = items;
    const isTaken = await quibHost.invoke(KEEP_STORAGE, items).catch(() => false);
    if (!isTaken && kept === items) kept = before;
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  let due = Number.POSITIVE_INFINITY;
  const lookIn = (ms: number) => {
    const now = performance.now();
    const at = Math.max(now + ms, restsUntil);
    if (at >= due) return;
    due = at;
    clearTimeout(timer);
    timer = setTimeout(() => requestIdleCallback(look, { timeout: BUSY_MS }), at - now);
  };
  const look = () => {
    void keep();
    due = Number.POSITIVE_INFINITY;
    lookIn(document.hidden ? HIDDEN_MS : AGAIN_MS);
  };
  const lookSoon = () => {
    if (document.readyState === 'complete') lookIn(CLICKED_MS);
  };
  globalThis.quibKeepStorage = keep;
  addEventListener('load', () => lookIn(FIRST_MS), { once: true });
  addEventListener('click', lookSoon, { capture: true });
  document.addEventListener('visibilitychange', lookSoon);
  // By "pagehide", the engine no longer passes on what the page says (seen in 156).
  navigation.addEventListener('navigate', ({ destination }) => {
    if (destination.sameDocument) lookSoon();
    else setTimeout(keep); // the next document is being requested meanwhile
  });
}

/** Null if the page may store nothing. */
function read(): string | null {
  try {
    const { length } = sessionStorage;
    const keys = Array.from({ length }, (_, index) => sessionStorage.key(index)!); // `Object.keys` leaves out names like "length"
    return JSON.stringify(keys.map((key) => [key, sessionStorage.getItem(key)]));
  } catch {
    return null;
  }
}
