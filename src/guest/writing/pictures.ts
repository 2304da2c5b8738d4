/** Pictures that someone has put into a rich text. They are part of its markup, and a single photo can be longer than any letter. */
import { type Place, written } from './written.ts';

/** In characters, for all fields of a page. Longer texts are kept without their pictures. */
export const MOST_TEXT = 500_000;
/** In characters. Smaller ones are icons. */
const LEAST_PICTURE = 1000;

/** Stands for a picture in the markup that is kept. */
const MARK = 'data:,kept-';
/** At the end of a picture. Together with its size, this tells it from all others. */
const TAIL = 24;
/** In pixels. This much of a picture tells it from all others of its size. */
const SAMPLE = 8;
/** By the address that a picture has in this page only. */
const marks = new Map<string, string>();

/** Splits the markup because regular expressions run out of stack in a large photo. */
const changeAddresses = (markup: string, change: (address: string) => string): string =>
  markup
    .split('"')
    .map((part, index, parts) => (/^(blob|data):/.test(part) && parts[index - 1]?.endsWith('=') ? change(part) : part))
    .join('"');

/** Replaces pictures whose addresses end with the page, and those that make the markup too long. */
export function withoutPictures(markup: string, isTooLong: boolean, place?: Place): string {
  const hasBlobs = markup.includes('="blob:');
  if (!isTooLong && !hasBlobs) return markup;
  if (hasBlobs && place) noteBlobs(place);
  return changeAddresses(markup, (address) => {
    if (address.startsWith('blob:')) return marks.get(address) ?? address;
    return isTooLong && address.length >= LEAST_PICTURE ? markOf(address) : address;
  });
}

/** Puts back the pictures that the page has saved, and that are in its text by now. The others are gone. */
export async function withPictures(markup: string, place: Place): Promise<string> {
  if (!markup.includes(`="${MARK}`) && !markup.includes('="blob:')) return markup;
  await Promise.all(blobsIn(place).map((picture) => picture.decode().catch(() => {})));
  noteBlobs(place);
  const saved = new Map<string, string>();
  changeAddresses(place.innerHTML, (address) => {
    saved.set(marks.get(address) ?? markOf(address), address);
    return address;
  });
  return changeAddresses(markup, (address) =>
    address.startsWith(MARK) || address.startsWith('blob:') ? (saved.get(address) ?? '') : address,
  );
}

const markOf = (address: string): string => `${MARK}${address.length}-${address.slice(-TAIL)}`;

const blobsIn = (place: Place): HTMLImageElement[] => [
  ...place.querySelectorAll<HTMLImageElement>('img[src^="blob:"]'),
];

/** Many pages may not read these addresses, but they can draw what is there. */
function noteBlobs(place: Place): void {
  for (const picture of blobsIn(place)) {
    const { src, naturalWidth, naturalHeight } = picture;
    if (marks.has(src) || !picture.complete || naturalWidth === 0) continue;
    const pen = new OffscreenCanvas(SAMPLE, SAMPLE).getContext('2d', { willReadFrequently: true })!;
    pen.drawImage(picture, 0, 0, SAMPLE, SAMPLE);
    try {
      const pixels = String.fromCharCode(...pen.getImageData(0, 0, SAMPLE, SAMPLE).data);
      marks.set(src, `${MARK}${naturalWidth}x${naturalHeight}-${btoa(pixels)}`);
    } catch {
      /* a drawing with parts of other sites; the words are kept without it */
    }
  }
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
