/**
 * What a page is called wherever someone decides whether to trust it. Anyone can put a bank's name in front of their own domain, so the
 * part that was registered is always shown in full, and only what is around it is shortened.
 */
import { getDomain } from 'tldts';
import { type SiteName, shortenSite, splitSite } from './web-address.ts';

/** Null for addresses without a host. */
export const siteName = (address: string): SiteName | null =>
  splitSite(address, (hostname) => getDomain(hostname, { allowPrivateDomains: true }));

/** A site's name for places that only accept text. */
export function shortSiteName(address: string, max?: number): string {
  const name = siteName(address);
  return name ? shortenSite(name, max) : address;
}
