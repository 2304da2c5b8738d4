/**
 * How a page is called wherever somebody decides whether to trust it. Anybody may write a bank's name in front of a domain of
 * their own, so the part that was registered is always shown whole, and only what stands around it is cut.
 */
import { getDomain } from 'tldts';
import { type SiteName, shortenSite, splitSite } from './web-address.ts';

/** Null for addresses without a host. */
export const siteName = (address: string): SiteName | null =>
  splitSite(address, (hostname) => getDomain(hostname, { allowPrivateDomains: true }));

/** A site's name for places that take nothing but text. */
export function shortSiteName(address: string, max?: number): string {
  const name = siteName(address);
  return name ? shortenSite(name, max) : address;
}
