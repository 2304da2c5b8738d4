/** The filter lists at work in this process, for questions that no window can answer. Heavy: loaded when blocking is on. */
import { FiltersEngine, Request } from '@ghostery/adblocker';
import { getDomain } from 'tldts';
import type { AdSource, AdTraces } from '../../shared/ad-traces.ts';
import { runInThread } from '../base/thread.ts';

export type Engine = {
  /** What the windows work with. */
  readonly bytes: Uint8Array;
  blocks(url: string, sourceUrl: string, type: RequestKind): boolean;
  /** The style sheet that hides what a page has of this. Without traces: what is always hidden there. */
  styles(url: string, traces?: Omit<AdTraces, 'sources'>): string;
};
export type RequestKind = 'document' | 'other' | AdSource['type'];

/** Throws for bytes that another version wrote, or that are damaged. */
export function openEngine(bytes: Uint8Array): Engine {
  const engine = FiltersEngine.deserialize(bytes);
  return {
    bytes,
    blocks(url, sourceUrl, type) {
      const { match, redirect } = engine.match(Request.fromRawDetails({ url, sourceUrl, type }));
      return match || redirect !== undefined;
    },
    styles(url, traces) {
      const { hostname } = new URL(url);
      return engine.getCosmeticsFilters({
        url,
        hostname,
        domain: getDomain(hostname) ?? '',
        classes: traces?.classes,
        ids: traces?.ids,
        hrefs: traces?.links,
        getBaseRules: !traces,
        getRulesFromHostname: !traces,
        getRulesFromDOM: !!traces,
        // Code that a list names would run in the page: lists are text from outside, so they hide and refuse, and no more.
        getInjectionRules: false,
        getExtendedRules: false,
      }).styles;
    },
  };
}

const COMPILE_MS = 120_000;

export const compile = (texts: string[]): Promise<Uint8Array> =>
  runInThread('adblock/compile-lists', texts, COMPILE_MS);
