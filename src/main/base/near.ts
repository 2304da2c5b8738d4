/** This computer and the private network around it: places that a page from outside can't reach, and must not reach through us. */
import { lookup } from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';

const NETWORKS: [address: string, bits: number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
];
const NETWORKS_V6: typeof NETWORKS = [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 9],
  ['ff00::', 8],
];
/** IPv6 prefix for embedded IPv4 addresses. */
const WRAPPED = '64:ff9b::';

let near: BlockList | null = null;

export class NearAddress extends Error {
  override name = 'NearAddress';
  override message = 'Refused an address on this computer or its network for a page from outside.';
}

/** Whether an IP address is on this machine or its network. */
export function isNear(address: string): boolean {
  if (!near) {
    near = new BlockList();
    for (const [network, bits] of NETWORKS) {
      near.addSubnet(network, bits, 'ipv4');
      near.addSubnet(WRAPPED + network, 96 + bits, 'ipv6');
    }
    for (const [network, bits] of NETWORKS_V6) near.addSubnet(network, bits, 'ipv6');
  }
  return near.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');
}

/** For a host as written in URLs: refuses a near IP address at once, and otherwise checks the name when the connection looks it up. */
export function farLookup(host: string): LookupFunction {
  const refused = () => new NearAddress();
  const address = host.replace(/^\[|\]$/g, '');
  // A proxy resolves names itself and may know more names on this network than we do. Names that can never be outside are refused here.
  if (isIP(address) ? isNear(address) : /^[^.]+\.?$|\.localhost\.?$/.test(host)) throw refused();
  return (name, options, done) =>
    lookup(name, { ...options, all: true }, (error, found) => {
      // A lookup of any other name is for the proxy itself, which may be near.
      const far = error || name !== host ? found : found.filter(({ address }) => !isNear(address));
      const [first] = far ?? [];
      if (!first) done(error ?? refused(), '');
      else if (options.all) done(null, far);
      else done(null, first.address, first.family);
    });
}
