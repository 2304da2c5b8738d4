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

export function onUnverifiedHosts(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
