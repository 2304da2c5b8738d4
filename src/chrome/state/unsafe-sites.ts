/** Says which pages are unsafe: others on the network can read and change what passes between such a page and its server. */
import { isThisMachine } from '../../shared/web-address.ts';

/** Hosts that couldn't prove their identity, but that the user has allowed anyway. */
let unverified: readonly string[] = [];
const listeners = new Set<() => void>();

export function setUnverifiedHosts(hosts: readonly string[]): void {
  unverified = hosts;
  for (const listener of [...listeners]) listener();
}

export function isUnsafe(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol === 'http:') return !isThisMachine(url.hostname);
  return url?.protocol === 'https:' && unverified.includes(url.host);
}

/**
 * Whether the engine accepts only good certificates there. Once the user has allowed a certificate, it accepts that one on all ports of the
 * host, and doesn't say where it was used.
 */
export function isProven(address: string): boolean {
  const url = URL.parse(address);
  return (
    url?.protocol === 'https:' && !unverified.some((host) => URL.parse(`https://${host}`)?.hostname === url.hostname)
  );
}

export function onUnverifiedHosts(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
