/** The text that the page shows for a link. */
import type { PageScripts } from '../../shared/page-scripts.ts';

const LONGEST = 200;

const run: PageScripts['link-text'] = (url) => {
  const links = [...document.links].filter(({ href }) => href === url);
  const link = links.find((one) => one.matches(':hover')) ?? links[0]; // often a picture links to the same page as the text below it
  const text = link?.innerText.trim() || link?.ariaLabel || link?.querySelector('img')?.alt || '';
  return text.replace(/\s+/g, ' ').slice(0, LONGEST);
};
export default run;
