/** Loaded into the page that answers a form: whether its server has taken what was written there. */
import { REFUSED } from '../../shared/guest-wire.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { inputsOf, isFor, ownDocuments, passwordsIn, usable } from '../passwords/fields.ts';
import { allPlaces, find } from '../writing/places.ts';

const LOOK_MS = 250;
/** How long a page may take to show its login after it has loaded. */
const LATE_MS = 3000;

const run: PageScripts['form-answer'] = async (left) => {
  const [{ responseStatus }] = performance.getEntriesByType('navigation') as [PerformanceNavigationTiming];
  if (responseStatus >= REFUSED) return 'refused';
  for (let loadedAt = Infinity; performance.now() - loadedAt < LATE_MS; await delay(LOOK_MS)) {
    if (document.readyState === 'complete') loadedAt = Math.min(loadedAt, performance.now());
    if (document.readyState === 'loading' || !ownDocuments().some(asksForLogin)) continue;
    const all = allPlaces();
    return left.some((field) => find(field, all)) ? 'unclear' : 'refused';
  }
  return 'taken';
};
export default run;

/** Some sites ask for the username first, and for the password on their next page. */
const asksForLogin = (page: Document): boolean =>
  passwordsIn(page).length > 0 || inputsOf(page).some((input) => isFor(input, 'username') && usable(input));

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
