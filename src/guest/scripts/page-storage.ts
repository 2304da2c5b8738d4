/** Reads or changes what a page has stored under its address. A page without an address of its own has none. */
import type { PageScripts } from '../../shared/page-scripts.ts';

const run: PageScripts['page-storage'] = (change) => {
  const places = { local: () => localStorage, session: () => sessionStorage };
  if (change) {
    const place = places[change.area]();
    if (change.value === null) place.removeItem(change.key);
    else place.setItem(change.key, change.value);
  }
  const all = (open: () => Storage): [string, string][] => {
    try {
      return Object.entries(open());
    } catch {
      return [];
    }
  };
  return { origin: location.origin, local: all(places.local), session: all(places.session) };
};
export default run;
