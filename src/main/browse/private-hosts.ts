/** What web apps may never browse: this machine and the network around it. */
import { isIP } from 'node:net';
import { isNear } from '../base/near.ts';

export const refusal = (host: string): Error => new Error(`browse: refusing private/loopback host "${host}"`);

/** Fails early with what the proxy would refuse later, so that the app learns why. Names are resolved there. */
export function assertBrowsableUrl(address: string): void {
  const url = URL.parse(address);
  if (!url) throw new Error(`browse: invalid URL ${JSON.stringify(address)}`);
  const { protocol, hostname } = url;
  if (protocol !== 'http:' && protocol !== 'https:')
    throw new Error(`browse: only http(s) URLs are allowed (got ${protocol})`);
  const host = hostname.toLowerCase().replace(/^\[|\]$/g, '');
  if (isPrivateHost(host)) throw refusal(host);
}

const isPrivateHost = (host: string): boolean =>
  isIP(host) ? isNear(host) : /^localhost\.?$|\.(localhost|local)\.?$/.test(host);
