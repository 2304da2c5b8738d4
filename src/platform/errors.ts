/** Why something could not be done. Callers tell errors apart by these kinds, never by their words, which may change. */

/** The page was closed, or navigated to another document, before it answered. */
export class PageGone extends Error {
  override name = 'PageGone';
}

/** The engine ended, and its pages with it. */
export class EngineGone extends PageGone {
  override name = 'EngineGone';
}

/** For failures that the user can fix; the message is one sentence that can be shown as it is. */
export class EngineError extends Error {
  override name = 'EngineError';
}

/** Distinguishes "the page is gone", which callers usually ignore, from a real error. */
export const isPageGone = (error: unknown): error is PageGone => error instanceof PageGone;

/** Null instead of an error once the signal has aborted: nobody is waiting for the outcome then. */
export const unlessAborted = <Value>(work: Promise<Value>, signal: AbortSignal | undefined): Promise<Value | null> =>
  work.catch((error) => {
    if (signal?.aborted) return null;
    throw error;
  });
