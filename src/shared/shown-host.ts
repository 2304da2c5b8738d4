/**
 * Host names as people write them: "müller.de" for "xn--mller-kva.de". As in the engine, a part of a name that could be taken for another
 * stays encoded. For display only: whatever is copied, stored, or compared keeps the encoded name.
 */

const WRITTEN_IN = {
  latin: /^[-0-9\p{Script=Latin}]+$/u,
  cyrillic: /^[-0-9\p{Script=Cyrillic}]+$/u,
  greek: /^[-0-9\p{Script=Greek}]+$/u,
  japaneseOrChinese: /^[-0-9\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}ー]+$/u,
  korean: /^[-0-9\p{Script=Hangul}]+$/u,
};
/** These look like Latin letters. A name that consists of nothing else could be read as another one. */
const LOOKS_LATIN = {
  cyrillic: /^[-0-9асԁеһіјӏорԛѕԝхуъьҽпгѵѡкмнтв]+$/,
  greek: /^[-0-9αβγεικνορτυχωη]+$/,
};
/** Latin letters that don't consist of a plain one and a mark, by what they look like. */
const PLAIN: Record<string, string> = { ß: 'b', æ: 'ae', œ: 'oe', ø: 'o', đ: 'd', ð: 'd', ł: 'l', þ: 'p', ı: 'i' };

/** The names that are imitated most, since people sign in or pay there. */
const IMITATED = new Set(
  (
    'adobe airbnb alibaba amazon amex apple binance booking chase citibank coinbase commerzbank dhl discord dropbox ebay facebook fedex ' +
    'github gmail google hsbc icloud ikea instagram klarna linkedin live microsoft netflix office outlook paypal postbank revolut ' +
    'santander shopify sparkasse spotify steam stripe telegram tiktok twitch twitter ups usps visa volksbank walmart whatsapp yahoo zoom'
  ).split(' '),
);

/** Whether a part of the name is one of those with marks: "pàypal". */
function imitates(label: string, plain: string): boolean {
  const parts = label.split('-');
  return plain.split('-').some((part, index) => part !== parts[index] && IMITATED.has(part));
}

const withoutMarks = (label: string): string => label.normalize('NFD').replace(/\p{M}/gu, '');

function isClear(label: string, suffix: string): boolean {
  if (WRITTEN_IN.latin.test(label)) {
    const plain = withoutMarks(label).replace(/[^-a-z0-9]/g, (letter) => PLAIN[letter] ?? letter);
    return /^[-a-z0-9]+$/.test(plain) && !imitates(label, plain);
  }
  for (const script of ['cyrillic', 'greek'] as const)
    if (WRITTEN_IN[script].test(label))
      return WRITTEN_IN[script].test(suffix) || !LOOKS_LATIN[script].test(withoutMarks(label));
  return WRITTEN_IN.japaneseOrChinese.test(label) || WRITTEN_IN.korean.test(label);
}

/** With or without a port. */
export function shownHost(host: string): string {
  if (!/(^|\.)xn--/i.test(host)) return host;
  const labels = host.split('.');
  const suffix = decoded(labels.at(-1)!.replace(/:\d+$/, '')) ?? '';
  return labels
    .map((encoded) => {
      const [name = '', port] = encoded.split(':');
      const label = decoded(name);
      return label !== null && isClear(label, suffix) ? label + (port ? `:${port}` : '') : encoded;
    })
    .join('.');
}

/** Null if this isn't the encoded form of exactly one name. */
function decoded(label: string): string | null {
  if (!/^xn--/i.test(label)) return null;
  const text = fromPunycode(label.slice(4).toLowerCase());
  return text !== null && URL.parse(`http://${text}`)?.hostname === label.toLowerCase() ? text : null;
}

/** The algorithm of RFC 3492, with its names and numbers. */
function fromPunycode(input: string): string | null {
  const basic = input.lastIndexOf('-');
  const output = basic > 0 ? [...input.slice(0, basic)] : [];
  let [n, i, bias] = [128, 0, 72];
  for (let at = basic > 0 ? basic + 1 : 0; at < input.length; ) {
    const before = i;
    for (let weight = 1, k = 36; ; k += 36) {
      const digit = 'abcdefghijklmnopqrstuvwxyz0123456789'.indexOf(input[at++] ?? '?');
      if (digit < 0) return null;
      i += digit * weight;
      const threshold = Math.min(26, Math.max(1, k - bias));
      if (digit < threshold) break;
      weight *= 36 - threshold;
    }
    const length = output.length + 1;
    let delta = Math.floor((i - before) / (before === 0 ? 700 : 2));
    delta += Math.floor(delta / length);
    for (bias = 0; delta > 455; bias += 36) delta = Math.floor(delta / 35);
    bias += Math.floor((36 * delta) / (delta + 38));
    n += Math.floor(i / length);
    if (n > 0x10ffff) return null;
    i %= length;
    output.splice(i++, 0, String.fromCodePoint(n));
  }
  return output.join('');
}
