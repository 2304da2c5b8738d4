/** Loaded into the page that answers a form: whether its server has taken what was written there. */
import { REFUSED } from '../../shared/guest-wire.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { ownDocuments } from '../passwords/fields.ts';
import { asksForLogin } from '../writing/places.ts';

const LOOK_MS = 250;
/** How long a page may take to show its login after it has loaded. */
const LATE_MS = 3000;

const run: PageScripts['form-answer'] = async (askedBefore) => {
  const [{ responseStatus }] = performance.getEntriesByType('navigation') as [PerformanceNavigationTiming];
  const isRefused = responseStatus >= REFUSED;
  if (askedBefore) return isRefused ? 'refused' : 'taken'; // many sites have a place to sign in on every page
  for (let loadedAt = Infinity; performance.now() - loadedAt < LATE_MS; await delay(LOOK_MS)) {
    if (document.readyState === 'complete') loadedAt = Math.min(loadedAt, performance.now());
    if (document.readyState === 'loading') continue;
    if (ownDocuments().some(asksForLogin)) return 'login';
    if (isRefused) return 'refused';
  }
  return 'taken';
};
export default run;

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
