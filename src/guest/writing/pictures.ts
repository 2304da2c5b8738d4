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
/** By the address that a picture has in this page only. */
const marks = new Map<string, string>();

/** Splits the markup because regular expressions run out of stack in a large photo. */
const changeAddresses = (markup: string, change: (address: string) => string): string =>
  markup
    .split('"')
    .map((part, index, parts) => (/^(blob|data):/.test(part) && parts[index - 1]?.endsWith('=') ? change(part) : part))
    .join('"');

/** Replaces pictures whose addresses end with the page, and those that make the markup too long. */
export function withoutPictures(markup: string, isTooLong: boolean): string {
  if (!isTooLong && !markup.includes('="blob:')) return markup;
  return changeAddresses(markup, (address) => {
    if (address.startsWith('blob:')) return marks.get(address) ?? (void noteBlob(address), address);
    return isTooLong && address.length >= LEAST_PICTURE ? markOf(address) : address;
  });
}

/** Puts back the pictures that the page has saved, and that are in its text by now. The others are gone. */
export async function withPictures(markup: string, place: Place): Promise<string> {
  if (!markup.includes(`="${MARK}`) && !markup.includes('="blob:')) return markup;
  const addresses: string[] = [];
  changeAddresses(place.innerHTML, (address) => (addresses.push(address), address));
  const saved = new Map<string, string>();
  for (const address of addresses) {
    if (address.startsWith('blob:')) await noteBlob(address);
    saved.set(marks.get(address) ?? markOf(address), address);
  }
  return changeAddresses(markup, (address) =>
    address.startsWith(MARK) || address.startsWith('blob:') ? (saved.get(address) ?? '') : address,
  );
}

const markOf = (address: string): string => `${MARK}${address.length}-${address.slice(-TAIL)}`;

async function noteBlob(address: string): Promise<void> {
  if (marks.has(address)) return;
  try {
    const picture = await (await fetch(address)).blob();
    const tail = new Uint8Array(await picture.slice(-TAIL).arrayBuffer());
    marks.set(address, `${MARK}${picture.size}-${btoa(String.fromCharCode(...tail))}`);
  } catch {
    /* the page has given it up already */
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
