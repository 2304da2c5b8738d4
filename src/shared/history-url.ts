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
/** For scripts that run in pages and cannot import. */
export const SENSITIVE_KEY_SOURCE = SENSITIVE_KEY.source;

/** null for whatever is not a web page. */
export function historySafeUrl(raw: string): string | null {
  const url = URL.parse(raw);
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) return null;
  url.username = '';
  url.password = '';
  url.hash = '';
  for (const name of new Set(url.searchParams.keys())) if (isSensitiveKey(name)) url.searchParams.delete(name);
  return url.href;
}
