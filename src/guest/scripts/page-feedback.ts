/*
 * Passes a report to `__quibFeedback` and returns whether it was taken; without a report, only
 * tells whether version 1 is there.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';

declare global {
  var __quibFeedback: { version: unknown; submit(report: unknown): unknown } | undefined;
}

const run: PageScripts['page-feedback'] = async (report) => {
  const taker = globalThis.__quibFeedback;
  if (taker?.version !== 1 || typeof taker.submit !== 'function') return false;
  return !report || (await taker.submit(report)) === true;
};
export default run;
