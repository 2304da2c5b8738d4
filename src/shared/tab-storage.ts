/** What a tab's page has in `sessionStorage`. The engine drops it with the page, but sites count on it for as long as the tab is open. */

/** A page's `sessionStorage`, as JSON. */
export type StoredSite = { origin: string; items: string };

/** Tells the main process the entries, as JSON. Answers whether it knows what to do with them. */
export const KEEP_STORAGE = 'quib:keep-storage';
export const NO_ENTRIES = '[]';
/** In characters, for each site. Whatever is longer is not kept. */
export const MOST_STORED = 1_000_000;
