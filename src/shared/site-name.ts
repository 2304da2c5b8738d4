/**
 * How a page is called wherever somebody decides whether to trust it. Anybody may write a bank's name in front of a domain of
 * their own, so the part that was registered is always shown whole, and only what stands around it is cut.
 */
import { getDomain } from 'tldts';
import { type SiteName, splitSite } from './web-address.ts';

/** Null for addresses without a host. */
export const siteName = (address: string): SiteName | null =>
  splitSite(address, (hostname) => getDomain(hostname, { allowPrivateDomains: true }));

/** For places that take nothing but text. It gets longer than `max` only for a domain that is. */
export function shortSiteName(address: string, max = 48): string {
  const name = siteName(address);
  if (!name) return address;
  const { before, domain, after } = name;
  const room = Math.max(1, max - domain.length - after.length);
  return (before.length <= room ? before : `…${before.slice(before.length + 1 - room)}`) + domain + after;
}
