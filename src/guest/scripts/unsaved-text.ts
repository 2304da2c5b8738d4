/** Loaded into a page if an earlier one of its tab has lost what someone had typed there. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { fitting, isThere, lackFrom, restore, takeRefilled } from '../writing/unsaved.ts';
import { written } from '../writing/written.ts';

const LOOK_MS = 250;
/** How long a page may take to show its text once it can be read. */
const LATE_MS = 3000;
/** How long it may take to reset a field that was filled. */
const RESET_MS = 1000;

const run: PageScripts['unsaved-text'] = async (fields, act) => {
  const [{ domInteractive, type }] = performance.getEntriesByType('navigation') as [PerformanceNavigationTiming];
  const isBack = type === 'back_forward'; // the engine has filled in the fields, and scripts may reset them
  if (act === 'restore') {
    if (isBack) takeRefilled(fields);
    return { isThere: false, fields: restore(fields) };
  }
  if (act === 'settle') {
    while (document.readyState !== 'complete') await delay(LOOK_MS);
    await delay(RESET_MS);
  }
  let found = isThere(fields, act === 'find');
  const mayReset = () => isBack && written().size === 0; // once someone types there, they may also leave before we look again
  const waitMs = () => (found ? (mayReset() ? RESET_MS : 0) : LATE_MS);
  const isReady = () => document.readyState !== 'loading' && performance.now() - domInteractive > waitMs();
  while (act === 'wait' && !isReady()) {
    await delay(LOOK_MS);
    found = isThere(fields);
  }
  if (act !== 'wait' || !found) return { isThere: found, fields: fitting(fields), lackFrom: lackFrom(fields) };
  return { isThere: true, fields: isBack ? takeRefilled(fields) : [] };
};
export default run;

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
