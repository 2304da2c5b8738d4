/** Questions about addresses that both the chrome page and the main process ask. */
import type { Settings } from './settings.ts';
import { shownHost } from './shown-host.ts';

/** Without a scope, everything is in scope. The path is compared as plain text, so "/app" also covers "/apple". */
export function isInScope(address: string, scope: string | null | undefined): boolean {
  if (!scope) return true;
  const url = URL.parse(address);
  const root = URL.parse(scope);
  return !!url && !!root && url.origin === root.origin && url.pathname.startsWith(root.pathname);
}

export function navigationLeavesApp(address: string, scope: string | null | undefined): boolean {
  return !isInScope(address, scope);
}

const SIGN_IN_PATHS = [
  'o/oauth2',
  'oauth2?(/v\\d+)?/(auth|authorize)',
  'auth/v\\d+/authorize',
  'login/oauth',
  'sso/saml',
  'saml2?/sso',
].map((path) => new RegExp(`/${path}(/|$)`, 'i'));

/** A page where the user signs in for another page. */
export function isAuthPopup(address: string, { identityProviders }: Pick<Settings, 'identityProviders'>): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  const { searchParams: query } = url;
  return (
    identityProviders.some((provider) => (url.host + url.pathname).includes(provider)) ||
    SIGN_IN_PATHS.some((path) => path.test(url.pathname)) ||
    (query.has('redirect_uri') && (query.has('response_type') || query.has('client_id'))) ||
    (query.has('redirect_to') && query.has('provider'))
  );
}

/** An address for display: without its scheme and trailing slash, and with the letters of all languages decoded. */
export function prettyUrl(address: string): string {
  const [, host = '', rest = ''] = /^(?:[a-z][a-z0-9+.-]*:\/\/)?([^/?#]*)(.*)$/is.exec(address) ?? [];
  const readable = isFile(address) ? FILE_NAME : LETTERS;
  return (
    host.replace(/[^@]+$/, shownHost) +
    rest.replace(/\/$/, '').replace(/(?:%[0-9a-f]{2})+/gi, (encoded) => decodeReadable(encoded, readable))
  );
}

/** What a page is called: a file without a title by its name, and other pages by their address. */
export const pageName = ({ title, url }: { title: string; url: string }): string =>
  title || (isFile(url) && prettyUrl(url).split('/').at(-1)) || prettyUrl(url);

const isFile = (address: string): boolean => /^file:/i.test(address);

/** Anything but letters stays encoded: it may be invisible, or look like a different part of the address. */
const LETTERS = /[\p{L}\p{M}\p{N}]/u;
/** The user chose the names of files. */
const FILE_NAME = /[\p{L}\p{M}\p{N}\p{P}\p{S}\p{Zs}]/u;

function decodeReadable(encoded: string, readable: RegExp): string {
  try {
    return Array.from(decodeURIComponent(encoded), (letter) =>
      readable.test(letter) && !/\p{Default_Ignorable_Code_Point}/u.test(letter) ? letter : encodeURIComponent(letter),
    ).join('');
  } catch {
    return encoded; // in another encoding
  }
}

/** The address for typed text: the text itself, a host, or a search. */
export function normalizeOmni(typed: string, searchQueryUrl: string): string {
  return typedAddress(typed) ?? searchQueryUrl + encodeURIComponent(typed.trim());
}

const PORT = /:\d{1,5}$/;
/** Names and IP addresses of this machine and of home and office networks, where hardly anything has a certificate. */
const NEAR = [
  /^[^.:]+$/,
  /\.(localhost|local|internal|home\.arpa)$/,
  /^(0|10|127|169\.254|192\.168|172\.(1[6-9]|2\d|3[01])|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7]))\.[\d.]+$/,
  /^\[(::1?\]|f[cd]|fe[89ab])/,
];

/** What is said to such a host never leaves this machine. */
export const isThisMachine = (hostname: string): boolean =>
  /^(localhost|.*\.localhost|127\..*|\[::1\])$/.test(hostname);

export const isNearHost = (hostname: string): boolean => NEAR.some((near) => near.test(hostname));

/** Japanese and Chinese input methods write Latin letters and signs as wide as their own. */
function narrow(typed: string): string {
  const narrowed = typed.replaceAll('。', '.').normalize('NFKC');
  return /^[!-~]+$/.test(narrowed) ? narrowed : typed;
}

/** The typed address; null for words to search for. */
export function typedAddress(typed: string): string | null {
  const text = narrow(typed.trim()).replace(/^::1(?=$|[/?#])/, '[::1]');
  if (/^[a-z]+:\/\//i.test(text)) return text;
  if (/^\/[^/]+\//.test(text)) return `file://${text.replace(/[%?#]/g, encodeURIComponent)}`; // no search engine needs to know it
  if (/\s/.test(text)) return null;
  const host = text.replace(/[/?#].*/, '').toLowerCase();
  const name = host.replace(PORT, '');
  const isAddress = /^[\d.]+$/.test(name)
    ? /^(\d+\.){3}\d+$/.test(name) // and not a number, time, or ratio
    : name === 'localhost' ||
      name.startsWith('[') ||
      (name !== host && /^[\w.-]+$/.test(name)) ||
      /\S\.\S{2,}$/.test(name);
  if (!isAddress) return null;
  const address = `${isNearHost(name) ? 'http' : 'https'}://${text}`;
  return URL.canParse(address) ? address : null;
}

export type SiteName = {
  /** "login." in "login.example.com:8080". */
  before: string;
  /** The owner's domain, such as "example.com". The whole host where names can't be registered, as in "localhost". */
  domain: string;
  /** The port. */
  after: string;
};

/** `site-name.ts` knows which part of a host was registered; its list of suffixes is long. */
export function splitSite(address: string, domainOf: (hostname: string) => string | null): SiteName | null {
  const url = URL.parse(address);
  const { hostname, port } = (url?.host ? url : URL.parse(url?.origin ?? '')) ?? {}; // content made by a page has the page's origin
  if (!hostname) return null;
  const domain = domainOf(hostname) || hostname;
  return { before: hostname.slice(0, -domain.length), domain, after: port ? `:${port}` : '' };
}

/** The name as people write it, for display only. */
export function shownSite({ before, domain, after }: SiteName): SiteName {
  const labels = shownHost(before + domain).split('.');
  const shown = labels.splice(-domain.split('.').length).join('.');
  return { before: labels.map((label) => `${label}.`).join(''), domain: shown, after };
}

/** For use within a sentence. It exceeds `max` only if the domain does. */
export function shortenSite(site: SiteName, max = 48): string {
  const { before, domain, after } = shownSite(site);
  const room = Math.max(1, max - domain.length - after.length);
  return (before.length <= room ? before : `…${before.slice(before.length + 1 - room)}`) + domain + after;
}
