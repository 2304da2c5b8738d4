/** Keeps known threats from being opened in this window, and lets its frame ask before it tries. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { type AssessThreat, threatAssessor, threatHosts } from '../../shared/threats.ts';
import { filterRequests } from '../request-filter.ts';

declare global {
  var vantleThreats: AssessThreat | undefined;
}

/** The engine filters out all other hosts itself. With many thousands, that would take longer than asking the window. */
const MOST_HOSTS = 1000;

const run: PageScripts['known-threats'] = (order, rules) => {
  const hosts = threatHosts(rules);
  filterRequests(
    order,
    () => {
      const assess = (globalThis.vantleThreats = threatAssessor(rules));
      return ({ url }) => (assess(url) ? 'block' : undefined);
    },
    { only: 'pages', ...(hosts.length <= MOST_HOSTS && { hosts }) },
  );
};
export default run;
