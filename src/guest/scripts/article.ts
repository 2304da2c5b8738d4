/** Takes the article out of a page, as clean markup. In a world of ours, so that the page's own scripts have no part in it. */
import { isProbablyReaderable, Readability } from '@mozilla/readability';
import DOMPurify from 'dompurify';
import { ARTICLE_RULES } from '../../shared/article.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';

/** Characters of a text that does not look like an article. */
const LEAST = 500;

const run: PageScripts['article'] = () => {
  try {
    const readerable = isProbablyReaderable(document);
    const copy = document.cloneNode(true) as Document;
    showPictures(copy);
    const article = new Readability(copy).parse();
    // The parser finds something on every page, also a line of links.
    if (!article?.content || (!readerable && (article.length ?? 0) < LEAST))
      return { ok: false, readerable, reason: 'no-article' };
    return {
      ok: true,
      readerable,
      title: article.title || document.title,
      byline: article.byline ?? '',
      siteName: article.siteName || location.hostname,
      excerpt: article.excerpt ?? '',
      content: clean(article.content, { lang: article.lang, dir: article.dir }),
      length: article.length ?? 0,
      url: location.href,
    };
  } catch (error) {
    return { ok: false, reason: 'error', error: String(error) };
  }
};
export default run;

/** A copy has not chosen among the sizes of a picture, and one that loads late may have nothing but a place for it. */
function showPictures(copy: Document): void {
  const shown = document.querySelectorAll('img');
  copy.querySelectorAll('img').forEach((picture, index) => {
    const address = shown[index]?.currentSrc;
    if (address && /^https?:/.test(address)) picture.setAttribute('src', address);
  });
}

/** Which way and in which language it reads is said by the page as a whole. */
function clean(content: string, manner: { lang?: string | null; dir?: string | null }): string {
  const body = DOMPurify.sanitize(content, { ...ARTICLE_RULES, RETURN_DOM: true });
  if (!body) return '';
  for (const picture of body.querySelectorAll('img'))
    if (!/^https?:/i.test(picture.getAttribute('src') ?? '')) picture.remove();
  for (const [name, value] of Object.entries(manner)) if (value) body.firstElementChild?.setAttribute(name, value);
  return body.innerHTML;
}
