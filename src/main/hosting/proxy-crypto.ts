/**
 * How two devices of a user recognize each other. Each one tags the fingerprint of its end with the key that only they have, and with
 * the site whose page asked for the connection. The service in between sees the tags but can't create any, and a site that passes on
 * what its own page received can't pose as another site.
 */
import { createHmac, hkdfSync, timingSafeEqual } from 'node:crypto';

export type Role = 'client' | 'host';
export type End = {
  role: Role;
  /** The site of the client's page. The host's tag includes it too. */
  site: string;
  fingerprint: string;
};

// Strings that go into the tags. All devices must use the same ones, so never change them.
const TAG_KEY = 'quib device fingerprint v2';
const ROLES: Record<Role, string> = { client: 'quib-offer', host: 'quib-answer' };
const BETWEEN = '|';

const LINE = /^a=fingerprint:\s*(\S+)\s+([0-9a-f]{2}(?::[0-9a-f]{2})*)\s*$/gim;

/**
 * The fingerprint of a session description. Null if it has none, or several that differ: the tag proves only one of them, and a man in the
 * middle could have added another.
 */
export function parseFingerprint(sdp: string | undefined): string | null {
  const all = [...(sdp ?? '').matchAll(LINE)].map(
    ([, hash, pairs]) => `${hash!.toLowerCase()} ${pairs!.toUpperCase()}`,
  );
  const lines = (sdp ?? '').match(/^a=fingerprint:/gim) ?? [];
  return new Set(all).size === 1 && lines.length === all.length ? all[0]! : null;
}

export function fpTag(msk: Uint8Array, { role, site, fingerprint }: End): string {
  const key = Buffer.from(hkdfSync('sha256', msk, '', TAG_KEY, 32));
  return createHmac('sha256', key).update([ROLES[role], site, fingerprint].join(BETWEEN)).digest('hex');
}

type Claimed = Omit<End, 'fingerprint'> & { fingerprint: string | null; tag: unknown };

export function verifyFpTag(msk: Uint8Array, { fingerprint, tag, ...end }: Claimed): boolean {
  if (!fingerprint || typeof tag !== 'string' || !tag) return false;
  const [expected, given] = [Buffer.from(fpTag(msk, { ...end, fingerprint })), Buffer.from(tag)];
  return expected.length === given.length && timingSafeEqual(expected, given);
}
