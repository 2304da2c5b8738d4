/** Compares texts as people read them: regardless of case, accents, and the way in which letters are encoded. */

/** What may have to be compared in another form: all but plain ASCII, together with its accents. */
export const UNUSUAL = /[^\0-\x7f]\p{M}*|[\0-\x7f]\p{M}+/gu;
/** Soft hyphens and other invisible signs, accents (but й is a letter of its own), and the vowel signs of Hebrew and Arabic. */
const UNCOMPARED =
  /\p{DI}|(?<!и)\u0306|[\u0300-\u0305\u0307-\u036f\u0591-\u05bd\u05bf\u05c1\u05c2\u05c4\u05c5\u05c7\u064b-\u0652\u0670]/giu;
const forms = new Map<string, string>();

export function comparableForm(letter: string): string {
  const known = forms.get(letter);
  if (known !== undefined) return known;
  const form = letter.normalize('NFKD').replace(UNCOMPARED, '').toUpperCase().normalize('NFC');
  forms.set(letter, form);
  return form;
}

/** People search for what they see, however it was written. In capitals, "ß" equals "ss". */
export const comparable = (text: string): string => text.replace(UNUSUAL, comparableForm).toUpperCase();

/** A space stands for any line break and indentation in the text. */
export function wordsToFind(wanted: string): RegExp | null {
  const text = comparable(wanted).replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return text ? new RegExp(text.replace(/\s+/g, '\\s+'), 'g') : null;
}

/** Where each letter of the comparable text begins and ends in the original. */
export type Places = { starts: number[]; ends: number[] };

export function originalPlaces(text: string): Places {
  const [starts, ends]: number[][] = [[], []];
  const add = (start: number, end: number, letters = 1) => {
    for (; letters > 0; letters--) {
      starts!.push(start);
      ends!.push(end);
    }
  };
  let at = 0;
  for (const { 0: unusual, index } of text.matchAll(UNUSUAL)) {
    for (; at < index; at++) add(at, at + 1);
    at += unusual.length;
    add(index, at, comparableForm(unusual).length);
  }
  for (; at < text.length; at++) add(at, at + 1);
  return { starts: starts!, ends: ends! };
}
