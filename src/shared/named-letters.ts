/** Many editors write letters beyond ASCII by their names in HTML, such as "&uuml;". */

const MARKS: Record<string, string> = {
  uml: '\u0308',
  acute: '\u0301',
  grave: '\u0300',
  circ: '\u0302',
  tilde: '\u0303',
  ring: '\u030a',
  cedil: '\u0327',
  caron: '\u030c',
};
const LETTERS: Record<string, string> = {
  szlig: 'ß',
  oslash: 'ø',
  Oslash: 'Ø',
  aelig: 'æ',
  AElig: 'Æ',
  oelig: 'œ',
  OElig: 'Œ',
  eth: 'ð',
  ETH: 'Ð',
  thorn: 'þ',
  THORN: 'Þ',
};
/**
 * The order is that of the code points from U+03B1, including the final sigma between rho and
 * sigma. A missing or moved name would shift all letters after it.
 */
const GREEK =
  'alpha beta gamma delta epsilon zeta eta theta iota kappa lambda mu nu xi omicron pi rho sigmaf sigma tau upsilon phi chi psi omega';
for (const [index, name] of GREEK.split(' ').entries()) {
  LETTERS[name] = String.fromCharCode(0x3b1 + index);
  LETTERS[name[0]!.toUpperCase() + name.slice(1)] = String.fromCharCode(0x391 + index);
}
/**
 * The digit limits keep numbers at or below 999999 and FFFFF, both within Unicode, so
 * `fromCodePoint` cannot throw.
 */
const NAMED = /&(?:#(\d{1,6})|#x([\da-f]{1,5})|([a-z])(uml|acute|grave|circ|tilde|ring|cedil|caron)|([a-z]+));/gi;

export const withLetters = (html: string): string =>
  html.replace(NAMED, (whole, decimal, hex, letter, mark, name) => {
    if (decimal || hex) return String.fromCodePoint(decimal ? Number(decimal) : Number.parseInt(hex, 16));
    // "&uuml;" becomes "u" plus U+0308, which NFC joins into "ü". Names without an entry, such as
    // "&amp;", stay as written.
    return letter ? (letter + MARKS[mark.toLowerCase()]).normalize('NFC') : (LETTERS[name] ?? whole);
  });
