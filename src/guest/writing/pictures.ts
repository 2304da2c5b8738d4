/** Pictures that someone has put into a rich text. They are part of its markup, and a single photo can be longer than any letter. */
import { written } from './written.ts';

/** In characters, for all fields of a page. Longer texts are kept without their pictures. */
export const MOST_TEXT = 500_000;
/**
 * The markup as it can be kept: without pictures whose addresses end with the page, and without any if they make it too long. Nothing if
 * that is not enough. Splits it because regular expressions run out of stack in a large photo.
 */
export function withoutPictures(markup: string, room: number): string | undefined {
  const ending = markup.length > room ? /^(blob|data):/ : /^blob:/;
  const kept = markup
    .split('"')
    .map((part, index, parts) => (ending.test(part) && parts[index - 1]?.endsWith('=') ? '' : part))
    .join('"');
  return kept.length > room ? undefined : kept;
}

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
