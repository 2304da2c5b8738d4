/** What the main process downloads because a page named its address, such as an icon. A page gets no further through us than by itself. */
import { parse } from 'tldts';
import { isTrustedOrigin, type Trust } from '../../shared/settings.ts';
import { type HttpReply, type HttpRequest, http } from './http.ts';

/** `page` is the address of the page, or empty. Addresses of the service itself are trusted. */
export const httpForPage = (
  address: string,
  page: string,
  trust: Trust,
  options: Omit<HttpRequest, 'mayBeNear'>,
): Promise<HttpReply> =>
  http(address, { ...options, mayBeNear: (url) => isTrustedOrigin(url.href, trust) || isOwn(url, page) });

/**
 * A site on this machine or its network has its icon there too. But the owner of a domain can point it here after the page has loaded. Only
 * a certificate, or a name that can't be registered, proves that it is still the same site.
 */
const isOwn = (url: URL, page: string): boolean =>
  URL.parse(page)?.origin === url.origin && (url.protocol === 'https:' || !parse(url.hostname).isIcann);
