/** Pages that web apps read and use without anybody seeing them, signed in as the user is. */
import { z } from 'zod';
import type { PageLink } from '../../page-scripts.ts';
import { call, everyKind } from '../declared.ts';

export type BrowseSession = { id: string; url: string; title: string };
export type ExtractFormat = 'readability' | 'html' | 'text';
/** `length` is the number of characters in `content`. */
export type ExtractedPage = {
  url: string;
  title: string;
  format: ExtractFormat;
  content: string;
  excerpt?: string;
  byline?: string;
  length: number;
};

/**
 * Spread first in every call below, so a field written after it in a call would override it. All
 * of them need the 'browse' grant.
 */
const rule = { from: everyKind, accounts: 'first', grant: 'browse' } as const;

/** How long a loaded page may take to finish rendering. */
const settle = { waitForSelector: z.string().optional(), waitMs: z.number().min(0).max(30_000).optional() };
const format = { format: z.enum(['readability', 'html', 'text']).optional() };
const id = () => z.string();
const selector = () => z.string();
/**
 * For calls that need nothing but the session, whose id comes from the `BrowseSession` that
 * 'browse.open' returns.
 */
const named = () => z.object({ id: id() });

export const browseCalls = {
  'browse.extract': call<ExtractedPage>()({
    ...rule,
    // Works from an address alone and returns no session id, so the caller has nothing to close
    // afterwards. `opts` may be left out, but null is refused, because a default replaces only
    // undefined. A `waitMs` of 30001 is also refused, not lowered to 30000.
    takes: () => z.object({ url: z.string(), opts: z.object({ ...settle, ...format }).default({}) }),
  }),
  'browse.open': call<BrowseSession>()({
    ...rule,
    takes: () => z.object({ url: z.string(), opts: z.object(settle).default({}) }),
  }),
  'browse.navigate': call<BrowseSession>()({
    ...rule,
    takes: () => z.object({ id: id(), url: z.string(), opts: z.object(settle).default({}) }),
  }),
  'browse.click': call<void>()({ ...rule, takes: () => z.object({ id: id(), selector: selector() }) }),
  'browse.type': call<void>()({
    ...rule,
    // The selector and text are required, even if the text is empty; `clear` and `submit` may each
    // be left out.
    takes: () =>
      z.object({
        id: id(),
        selector: selector(),
        text: z.string(),
        opts: z.object({ clear: z.boolean().optional(), submit: z.boolean().optional() }).default({}),
      }),
  }),
  'browse.waitForSelector': call<boolean>()({
    ...rule,
    takes: () => z.object({ id: id(), selector: selector(), timeoutMs: z.number().optional() }),
  }),
  'browse.content': call<ExtractedPage>()({
    ...rule,
    // Takes only the format. Zod drops keys that an object doesn't declare, so a `waitMs` passed
    // here is ignored without an error.
    takes: () => z.object({ id: id(), opts: z.object(format).default({}) }),
  }),
  'browse.links': call<PageLink[]>()({ ...rule, takes: named }),
  'browse.eval': call<unknown>()({ ...rule, takes: () => z.object({ id: id(), expression: z.string() }) }),
  /** A PNG image as a data URL. */
  'browse.screenshot': call<string>()({ ...rule, takes: named }),
  'browse.info': call<BrowseSession>()({ ...rule, takes: named }),
  'browse.close': call<void>()({ ...rule, takes: named }),
};
