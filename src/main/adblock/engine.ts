/**
 * The filter lists in this process, for questions that no window can answer. They need a lot of memory, so they are only loaded while
 * blocking is on.
 */
import { deserialize } from 'node:v8';
import { FiltersEngine, Request } from '@ghostery/adblocker';
import { getDomain } from 'tldts';
import { type AdSource, type AdTraces, judgedPart } from '../../shared/ad-traces.ts';
import { runInThread } from '../base/thread.ts';
import type { Rules } from './rules.ts';

export type Engine = {
  /** The rules in the format that the windows' filters read. */
  readonly bytes: Uint8Array;
  blocks(url: string, sourceUrl: string, type: RequestKind): boolean;
  /** The style sheet that hides a page's ads. Without traces: only what is always hidden on that page. */
  styles(url: string, traces?: Omit<AdTraces, 'sources'>): string;
};
/** The kind of request: a whole page, a window or download that a page opens, or a part of a page. */
export type RequestKind = 'document' | 'popup' | AdSource['type'];

/** Throws if the bytes are damaged or from another version. */
export function openEngine(bytes: Uint8Array): Engine {
  const rules = deserialize(bytes) as Rules;
  const parts = rules.parts.slice(); // copied to align the numbers
  const [engine, pages] = [FiltersEngine.deserialize(parts), FiltersEngine.deserialize(rules.pages.slice())];
  return {
    bytes: parts,
    blocks(url, sourceUrl, kind) {
      const type = kind === 'popup' ? 'other' : kind;
      const judge = kind === 'document' || kind === 'popup' ? pages : engine;
      const { match, redirect } = judge.match(Request.fromRawDetails({ url: judgedPart(url), sourceUrl, type }));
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
        getInjectionRules: false,
        getExtendedRules: false,
      }).styles;
    },
  };
}

const COMPILE_MS = 120_000;

export const compile = (texts: string[]): Promise<Uint8Array> =>
  runInThread('adblock/compile-lists', texts, COMPILE_MS);
