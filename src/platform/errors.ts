/** Why something could not be done. Callers tell errors apart by these kinds, never by their words, which may change. */

/** The page went away, or on to its next document, before it had answered. */
export class PageGone extends Error {
  override name = 'PageGone';
}

/** The engine ended, and its pages with it. */
export class EngineGone extends PageGone {
  override name = 'EngineGone';
}

/** For failures that a user can do something about; the message is one sentence that can be shown as it is. */
export class EngineError extends Error {
  override name = 'EngineError';
}

/** Tells "the page went away meanwhile", which callers usually ignore, from a real error. */
export const isPageGone = (error: unknown): error is PageGone => error instanceof PageGone;
