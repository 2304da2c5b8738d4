/** Blocks what has a word in its address, gives a stand-in for another, and notes what it saw. */
import type { FilterOrder } from '../../shared/page-scripts.ts';
import { filterRequests } from '../request-filter.ts';

const run = (order: FilterOrder, word: string) =>
  filterRequests(order, () => {
    const seen = ((globalThis as { filtered?: unknown[] }).filtered = [] as unknown[]);
    return ({ url, type, frameUrl, mainFrame }) => {
      seen.push([new URL(url).pathname, type, frameUrl && new URL(frameUrl).pathname, mainFrame]);
      if (url.includes(word)) return 'block';
      return url.includes('counter') ? { redirect: 'data:text/javascript,counter = "stand-in"' } : undefined;
    };
  });
export default run;
