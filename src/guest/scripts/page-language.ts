/** The language that a page says it is in, and the start of its text in case it says nothing. */
import type { PageScripts } from '../../shared/page-scripts.ts';

const SAMPLE = 10_000;

const run: PageScripts['page-language'] = () => ({
  declared: document.documentElement?.lang ?? '',
  sample: document.documentElement?.lang ? '' : (document.body?.innerText.trim().slice(0, SAMPLE) ?? ''),
});
export default run;
