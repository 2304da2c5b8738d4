/** Pictures that someone has put into a rich text. They are part of its markup, and a single photo can be longer than any letter. */
import { written } from './written.ts';

/** In characters, for all fields of a page. Longer texts are kept without their pictures. */
export const MOST_TEXT = 500_000;
/** In characters. Smaller ones are icons. */
const LEAST_PICTURE = 1000;

/** Splits the markup because regular expressions run out of stack in a large photo. */
export const withoutPictures = (markup: string): string =>
  markup
    .split('"')
    .map((part, index, parts) =>
      part.length >= LEAST_PICTURE && part.startsWith('data:') && parts[index - 1]?.endsWith(' src=') ? '' : part,
    )
    .join('"');

/**
 * Whether someone has put pictures into a letter that would be lost with the page. Words are kept, but photos are too large, and those with
 * an address of the page's own end with it.
 */
export function hasPictures(): boolean {
  if (globalThis.quibSavedWriting?.() === true) return false;
  return [...written().keys()].some((place) => {
    if (!place.isContentEditable || !place.checkVisibility()) return false;
    const pictures = [...place.querySelectorAll('img')].map((picture) => picture.getAttribute('src') ?? '');
    const size = pictures.reduce((sum, src) => sum + (src.startsWith('data:') ? src.length : 0), 0);
    return size > MOST_TEXT || pictures.some((src) => src.startsWith('blob:'));
  });
}
