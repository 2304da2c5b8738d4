/** Gives the pictures of a copied page the addresses where they can be loaded, including pictures that nobody has scrolled to yet. */

import { isDataPicture } from '../../shared/article.ts';

/** Attributes in which lazy-loading scripts keep the real address. */
const LATE = /^data-(?:[\w-]+-)?(?:src|srcset|original|lazy)$/;
/** Narrower pictures are blank or blurred placeholders. */
const LEAST_WIDTH = 100;
/** The width of the reader's column on a high-density screen. */
const WANTED_WIDTH = 1400;

export function showPictures(copy: Document): void {
  const shown = document.querySelectorAll('img');
  copy.querySelectorAll('img').forEach((picture, index) => {
    const address = addressOf(shown[index]!);
    // Otherwise the parser would pick other addresses.
    for (const { name } of [...picture.attributes])
      if (name === 'srcset' || name.startsWith('data-')) picture.removeAttribute(name);
    picture.className = picture.className.replace(/lazy/gi, '');
    if (address) picture.src = address;
  });
  // Content for browsers without scripts is plain text until it is parsed again.
  for (const otherwise of copy.querySelectorAll('noscript')) otherwise.innerHTML = otherwise.textContent;
}

export const isPicture = (address: string): boolean => /^https?:/i.test(address) || isDataPicture(address);

function addressOf(picture: HTMLImageElement): string | undefined {
  const sources = [...(picture.closest('picture')?.querySelectorAll('source') ?? [])];
  const late = [picture, ...sources].flatMap(({ attributes }) =>
    [...attributes].filter(({ name }) => LATE.test(name)).map(({ value }) => value),
  );
  const isShown = picture.naturalWidth >= (late.length > 0 ? LEAST_WIDTH : 1);
  // An empty one, as in players without a cover, would be the page's own address.
  const source = picture.getAttribute('src')?.trim() ? picture.src : '';
  const choices = [source, picture.srcset, ...sources.map(({ srcset }) => srcset)];
  return [...(isShown ? [picture.currentSrc] : []), ...late, ...choices]
    .map((text) => (text.trim() && URL.parse(bestOf(text), document.baseURI)?.href) || '')
    .find(isPicture);
}

/** The best address in a string that holds either one, or several with sizes. */
function bestOf(text: string): string {
  if (text.startsWith('data:')) return text;
  const choices = [...text.matchAll(/(\S*[^\s,])(?:\s+([\d.]+)([wx]))?\s*(?:,|$)/g)]
    .map(([, address, size = '1', unit]) => ({ address: address!, width: Number(size) * (unit === 'w' ? 1 : 700) }))
    .sort((one, other) => one.width - other.width);
  return (choices.find(({ width }) => width >= WANTED_WIDTH) ?? choices.at(-1))?.address ?? '';
}
