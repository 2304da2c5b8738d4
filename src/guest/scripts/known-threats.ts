/** Keeps known threats from being opened in this window, and lets its frame ask before it tries. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { type AssessThreat, threatAssessor } from '../../shared/threats.ts';
import { filterRequests } from '../request-filter.ts';

declare global {
  var vantleThreats: AssessThreat | undefined;
}

const run: PageScripts['known-threats'] = (order, rules) =>
  filterRequests(order, () => {
    const assess = (globalThis.vantleThreats = threatAssessor(rules));
    return ({ url }) => (assess(url) ? 'block' : undefined);
  }, ['main-frame']);
export default run;
