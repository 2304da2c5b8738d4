/** Takes the article out of a page, as clean markup. In a world of ours, so that the page's own scripts have no part in it. */
import { isProbablyReaderable, Readability } from '@mozilla/readability';
import DOMPurify from 'dompurify';
import { ARTICLE_RULES } from '../../shared/article.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';

/** Characters of a text that does not look like an article. */
const LEAST = 500;
/** Front pages and lists of results: titles that lead to other pages, with a line or two below each. */
const MOST_TITLES = 4;
const LEAST_BELOW = 250;

const run: PageScripts['article'] = () => {
  try {
    const readerable = isProbablyReaderable(document);
    const copy = document.cloneNode(true) as Document;
    showPictures(copy);
    const article = new Readability(copy).parse();
    const content = article?.content && clean(article.content, { lang: article.lang, dir: article.dir });
    // The parser finds something on every page, also a line of links.
    if (!content || (!readerable && (article.length ?? 0) < LEAST) || leadsElsewhere(content))
      return { ok: false, readerable, reason: 'no-article' };
    const title = article.title || document.title;
    // The parser compares words between blanks and signs of Latin texts, so elsewhere the title would stand twice.
    const heading = content.querySelector('h1, h2');
    if (heading?.textContent.trim() === title.trim()) heading.remove();
    return {
      ok: true,
      readerable,
      title,
      byline: article.byline ?? '',
      siteName: article.siteName || location.hostname,
      excerpt: article.excerpt ?? '',
      content: content.innerHTML,
      length: article.length ?? 0,
      url: location.href,
    };
  } catch (error) {
    return { ok: false, reason: 'error', error: String(error) };
  }
};
export default run;

/**
 * A copy has not chosen among the sizes of a picture, and one that loads late may have nothing but a place for it. What stands there
 * for browsers without scripts is mere text until it is read again.
 */
function showPictures(copy: Document): void {
  const shown = document.querySelectorAll('img');
  copy.querySelectorAll('img').forEach((picture, index) => {
    const address = shown[index]?.currentSrc;
    if (address && /^https?:/.test(address)) picture.setAttribute('src', address);
  });
  for (const otherwise of copy.querySelectorAll('noscript')) otherwise.innerHTML = otherwise.textContent;
}

function leadsElsewhere(content: HTMLElement): boolean {
  const titles = [
    ...content.querySelectorAll('a :is(h1, h2, h3, h4, h5, h6), :is(h1, h2, h3, h4, h5, h6) > a:only-child'),
  ];
  const others = titles.filter(
    (title) => !title.closest('a')?.getAttribute('href')?.startsWith(location.href.split('#')[0]!),
  );
  return others.length > MOST_TITLES && content.textContent.length / others.length < LEAST_BELOW;
}

/** Which way and in which language it reads is said by the page as a whole. */
function clean(content: string, manner: { lang?: string | null; dir?: string | null }): HTMLElement | null {
  const body = DOMPurify.sanitize(content, { ...ARTICLE_RULES, RETURN_DOM: true }) as HTMLElement | null;
  if (!body) return null;
  for (const picture of body.querySelectorAll('img'))
    if (!/^https?:/i.test(picture.getAttribute('src') ?? '')) picture.remove();
  for (const [name, value] of Object.entries(manner)) if (value) body.firstElementChild?.setAttribute(name, value);
  return body;
}
