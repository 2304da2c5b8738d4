/** Addresses as the history may keep them: nothing in them opens a door. */

/** Names of query parameters that carry credentials. */
const SENSITIVE_KEY = new RegExp(
  `^(${[
    'token',
    '_token',
    'accesstoken',
    'access_token',
    'refreshtoken',
    'refresh_token',
    'idtoken',
    'id_token',
    'oauthtoken',
    'oauth_token',
    'auth',
    'authorization',
    'code',
    'credential',
    'key',
    'apikey',
    'api_key',
    'jwt',
    'password',
    'secret',
    'session',
    'sig',
    'signature',
    'state',
    'ticket',
  ].join('|')})$`,
  'i',
);

export const isSensitiveKey = (name: string): boolean => SENSITIVE_KEY.test(name);
/** The same rule as text, for scripts that run in pages and can't import. */
export const SENSITIVE_KEY_SOURCE = SENSITIVE_KEY.source;

/** Pages can give themselves addresses of several megabytes, any number of times. */
const VISIT_LIMIT = 2000;
const CLOSED_LIMIT = 10_000;
const TAB_LIMIT = 100_000;

/** A page's address in the form used everywhere: long enough for what editors store in theirs. */
export const tabUrl = (url: string): string => shortened(url, TAB_LIMIT);

/** Null for anything that is not a web page. */
export function historySafeUrl(raw: string): string | null {
  const url = withoutSecrets(raw);
  if (url?.href.includes('#')) url.hash = '';
  return url && shortened(url.href, VISIT_LIMIT);
}

/** The address of a closed tab that may be reopened. Keeps the fragment, which often identifies what the tab showed. */
export const closedSafeUrl = (raw: string): string | null => withFragment(raw, CLOSED_LIMIT);

/** The address of a page that the user saves: complete except for secrets. */
export const bookmarkSafeUrl = (raw: string): string | null => withFragment(raw, TAB_LIMIT);

function withFragment(raw: string, limit: number): string | null {
  const url = withoutSecrets(raw);
  if (url?.hash && url.hash.split(/[#?&]/).some((part) => isSensitiveKey(part.split('=')[0]!))) url.hash = '';
  return url && shortened(url.href, limit);
}

function withoutSecrets(raw: string): URL | null {
  const url = URL.parse(tabUrl(raw)); // parsing one of several megabytes would block everything
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) return null;
  // Thousands of addresses are cleaned at a time, and most have none of these.
  if (url.username) url.username = '';
  if (url.password) url.password = '';
  if (url.search)
    for (const name of new Set(url.searchParams.keys())) if (isSensitiveKey(name)) url.searchParams.delete(name);
  return url;
}

/** Removes as many trailing parts of the address as the limit requires. */
function shortened(address: string, limit: number): string {
  if (address.length <= limit || !/^https?:/.test(address)) return address;
  for (const mark of ['#', '?']) {
    const end = address.indexOf(mark);
    if (end >= 0) address = address.slice(0, end);
    if (address.length <= limit) return address;
  }
  return `${new URL(address).origin}/`;
}
