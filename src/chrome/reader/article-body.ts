/** Puts an article into our own page. It was already cleaned where it was found, but this side trusts nobody and cleans it again. */
import DOMPurify from 'dompurify';
import { ARTICLE_RULES, isDataPicture } from '../../shared/article.ts';

export function articleBody(content: string): DocumentFragment {
  const body = DOMPurify.sanitize(content, { ...ARTICLE_RULES, RETURN_DOM_FRAGMENT: true }) ?? new DocumentFragment();
  for (const picture of body.querySelectorAll('img')) {
    const address = picture.getAttribute('src') ?? '';
    if (isDataPicture(address)) continue;
    // Pictures are loaded only through the main process: this page may not load anything from other sites.
    picture.removeAttribute('src');
    if (/^https?:/i.test(address)) picture.dataset.from = address;
    else picture.remove();
  }
  const first = body.querySelector('p');
  if (/^\s*\p{Lu}/u.test(first?.textContent ?? '')) first!.classList.add('opening');
  return body;
}

/** Loads the article's pictures, visible ones first. A picture that can't be loaded is replaced with its description. */
export function fillPictures(body: HTMLElement, load: (url: string) => Promise<string | null>): () => void {
  const seen = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue;
        seen.unobserve(target);
        void fill(target as HTMLImageElement);
      }
    },
    { root: body.closest('.reader-scroll'), rootMargin: '1200px' },
  );
  const fill = async (picture: HTMLImageElement) => {
    const data = await load(picture.dataset.from!).catch(() => null);
    if (data) picture.src = data;
    else picture.classList.add('missing');
  };
  for (const picture of body.querySelectorAll<HTMLElement>('[data-from]')) seen.observe(picture);
  return () => seen.disconnect();
}

const WORDS_A_MINUTE = 220;

/** How many minutes the article takes to read. */
export function readingTime(content: string): number {
  const words = content.replace(/<[^>]*>/g, ' ').match(/\S+/g)?.length ?? 0;
  return Math.max(1, Math.round(words / WORDS_A_MINUTE));
}
