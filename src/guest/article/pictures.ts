/** Gives the pictures of a copied page the addresses where they can be loaded, including pictures that nobody has scrolled to yet. */

import { isDataPicture } from '../../shared/article.ts';

/** Where scripts that load pictures late note the real address. */
const LATE = /^data-(?:[\w-]+-)?(?:src|srcset|original|lazy)$/;
/** A picture narrower than this is a blank or a blur that keeps the place. */
const LEAST_WIDTH = 100;
/** The width of the reader's column on a sharp screen. */
const WANTED_WIDTH = 1400;

export function showPictures(copy: Document): void {
  const shown = document.querySelectorAll('img');
  copy.querySelectorAll('img').forEach((picture, index) => {
    const address = addressOf(shown[index]!);
    // The parser would look for other addresses of its own.
    for (const { name } of [...picture.attributes])
      if (name === 'srcset' || name.startsWith('data-')) picture.removeAttribute(name);
    picture.className = picture.className.replace(/lazy/gi, '');
    if (address) picture.src = address;
  });
  // What stands there for browsers without scripts is mere text until it is read again.
  for (const otherwise of copy.querySelectorAll('noscript')) otherwise.innerHTML = otherwise.textContent;
}

export const isPicture = (address: string): boolean => /^https?:/i.test(address) || isDataPicture(address);

function addressOf(picture: HTMLImageElement): string | undefined {
  const sources = [...(picture.closest('picture')?.querySelectorAll('source') ?? [])];
  const late = [picture, ...sources].flatMap(({ attributes }) =>
    [...attributes].filter(({ name }) => LATE.test(name)).map(({ value }) => value),
  );
  const isShown = picture.naturalWidth >= (late.length > 0 ? LEAST_WIDTH : 1);
  const choices = [picture.src, picture.srcset, ...sources.map(({ srcset }) => srcset)];
  return [...(isShown ? [picture.currentSrc] : []), ...late, ...choices]
    .map((text) => (text.trim() && URL.parse(bestOf(text), document.baseURI)?.href) || '')
    .find(isPicture);
}

/** The best address in a text that has one, or several with their sizes. */
function bestOf(text: string): string {
  if (text.startsWith('data:')) return text;
  const choices = [...text.matchAll(/(\S*[^\s,])(?:\s+([\d.]+)([wx]))?\s*(?:,|$)/g)]
    .map(([, address, size = '1', unit]) => ({ address: address!, width: Number(size) * (unit === 'w' ? 1 : 700) }))
    .sort((one, other) => one.width - other.width);
  return (choices.find(({ width }) => width >= WANTED_WIDTH) ?? choices.at(-1))?.address ?? '';
}
