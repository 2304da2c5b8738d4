/** Loads what the page would load only once the user scrolls there. On paper, nobody scrolls. */
import type { PageScripts } from '../../shared/page-scripts.ts';

const run: PageScripts['late-pictures'] = async () => {
  const late = [...document.images].filter(({ loading, complete }) => loading === 'lazy' && !complete);
  const loads = late.map(async (picture) => {
    const { promise, resolve } = Promise.withResolvers<unknown>();
    for (const end of ['load', 'error']) picture.addEventListener(end, resolve, { once: true });
    picture.loading = 'eager';
    await promise;
    picture.loading = 'lazy';
  });
  await Promise.all(loads);
};
export default run;
