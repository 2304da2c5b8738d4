/**
 * Finds the part of a host name that was registered. At first, a simple rule decides: the complete list is long, and the first picture
 * does not wait for it.
 */
import { type SiteName, splitSite } from '../../shared/web-address.ts';

let exact: typeof import('../../shared/site-name.ts') | undefined;
const listeners = new Set<() => void>();

export const siteName = (address: string): SiteName | null =>
  exact ? exact.siteName(address) : splitSite(address, guess);

const guess = (hostname: string) =>
  /^[\d.]+$|:/.test(hostname) ? null : (/[^.]+\.(?:(?:com?|org|net|ac|gov|edu)\.)?[^.]+$/.exec(hostname)?.[0] ?? null);

export async function loadSiteNames(): Promise<void> {
  if (exact) return;
  exact = await import('../../shared/site-name.ts');
  for (const listener of listeners) listener();
}

export const areNamesExact = (): boolean => exact !== undefined;

export function onSiteNames(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
