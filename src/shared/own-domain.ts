import { parse } from 'tldts';

/**
 * The widest domain that belongs to whom the host belongs to: "bbc.co.uk" for "www.bbc.co.uk". Null when there is none, since
 * the host is an IP address or itself a name below which anybody may register.
 */
export function ownDomainOf(host: string): string | null {
  const { hostname, domain, isIp, isIcann, isPrivate } = parse(host, { allowPrivateDomains: true });
  if (isIp || !hostname) return null;
  return domain ?? (isIcann || isPrivate ? null : hostname);
}
