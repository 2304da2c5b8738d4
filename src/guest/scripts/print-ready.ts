/**
 * Loads what the page would load only once the user scrolls there. On paper, nobody scrolls. And a document that a script has written without
 * ever closing it would count as loading forever: the engine doesn't print it until then. Documents from a server are left alone by "close".
 */
import type { PageScripts } from '../../shared/page-scripts.ts';

const run: PageScripts['print-ready'] = async () => {
  if (document instanceof HTMLDocument && document.readyState === 'loading') document.close();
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
