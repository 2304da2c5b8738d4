import { parse } from 'tldts';

/**
 * The widest domain with the same owner as the host: "bbc.co.uk" for "www.bbc.co.uk". Null if there is none because the host is an IP
 * address or a suffix under which anyone can register names.
 */
export function ownDomainOf(host: string): string | null {
  const { hostname, domain, isIp, isIcann, isPrivate } = parse(host, { allowPrivateDomains: true });
  if (isIp || !hostname) return null;
  return domain ?? (isIcann || isPrivate ? null : hostname);
}
