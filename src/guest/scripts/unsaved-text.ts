/** Loaded into a page if an earlier one of its tab has lost what someone had typed there. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { fitting, isThere, restore } from '../writing/unsaved.ts';

const LOOK_MS = 250;
/** How long a page may take to show its text once it can be read. */
const LATE_MS = 3000;
/** How long it may take to reset a field that was filled. */
const RESET_MS = 1000;

const run: PageScripts['unsaved-text'] = async (fields, act) => {
  if (act === 'restore') return { isThere: false, fields: restore(fields) };
  if (act === 'settle') {
    while (document.readyState !== 'complete') await delay(LOOK_MS);
    await delay(RESET_MS);
  }
  let found = isThere(fields, act === 'find');
  const [{ domInteractive }] = performance.getEntriesByType('navigation') as [PerformanceNavigationTiming];
  const isReady = () => document.readyState !== 'loading' && performance.now() - domInteractive > LATE_MS;
  while (act === 'wait' && !found && !isReady()) {
    await delay(LOOK_MS);
    found = isThere(fields);
  }
  return { isThere: found, fields: fitting(fields) };
};
export default run;

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
