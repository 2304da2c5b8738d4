/** Addresses that belong to other programs of the user. Pages start none without a question. */
export type Contact = { kind: 'mail' | 'call'; to: string; address: string };

/** The fields that an email may be prefilled with. Through others, some programs would attach files. */
const MAIL_FIELDS = ['to', 'cc', 'bcc', 'subject', 'body'];
const LONGEST = 2000;

/** Whether a tab can show the address. Anything else belongs to another program, or to none. */
export const isForPages = (address: string): boolean =>
  /^(https?|about|data|blob|javascript|file|filesystem|quib-ext|chrome-error|chrome-extension):/i.test(address);

/** Rebuilt from its parts, so that no character in it has a special meaning to the next program. */
export function readContact(address: string): Contact | null {
  const [, scheme = '', rest = '', query = ''] = /^(mailto|tel):([^?#]*)(?:\?([^#]*))?/i.exec(address) ?? [];
  if (scheme.toLowerCase() === 'tel') {
    const number = decode(rest)
      .split(';')[0]!
      .replace(/[\s().\-/]/g, '');
    return /^\+?[\d*#]{2,32}$/.test(number)
      ? { kind: 'call', to: number, address: `tel:${number.replaceAll('#', '%23')}` }
      : null;
  }
  if (!scheme) return null;
  const to = readable(rest);
  const fields = [...new URLSearchParams(query.replaceAll('+', '%2B'))]
    .filter(([name]) => MAIL_FIELDS.includes(name.toLowerCase()))
    .map(([name, value]) => `${name.toLowerCase()}=${encode(value)}`)
    .join('&');
  return {
    kind: 'mail',
    to,
    address: `mailto:${encode(to).replaceAll('%40', '@').replaceAll('%2C', ',')}${fields && `?${fields}`}`
      .slice(0, LONGEST)
      .replace(/%.?$/, ''),
  };
}

/** Schemes that lead into the system itself, or into a browser. */
const NO_PROGRAMS =
  /^(afp|chrome.*|devtools|disks?|hcp|ie\.http|isolated-app|ms-(help|msdt|officecmd)|nntp|quib.*|res|search(-ms)?|shell|vbscript|view-source|vnd\.ms\.radio)$/;

/** For programs that handle their own schemes, such as meeting apps and editors; null if no program may be started. */
export function readOutside(address: string): { scheme: string; address: string } | null {
  const url = isForPages(address) ? null : URL.parse(address);
  const scheme = url?.protocol.slice(0, -1) ?? '';
  if (!url || NO_PROGRAMS.test(scheme) || url.href.length > LONGEST) return null;
  return { scheme, address: url.href.replace(/[^\w.~:/?#[\]@!$&()*+,;=%-]/g, encode) };
}

const readable = (text: string): string =>
  decode(text)
    .replace(/[\p{C}\s]+/gu, ' ')
    .trim();
const encode = (text: string): string =>
  encodeURIComponent(text.replaceAll('\0', '')).replace(
    /['()*!]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`,
  );

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
