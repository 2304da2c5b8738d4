/** The bytes of an authenticator: keys, signatures, and the forms in which sites check them. */
import {
  createECDH,
  createHash,
  createPrivateKey,
  generateKeyPairSync,
  type JsonWebKey,
  randomBytes,
  sign,
} from 'node:crypto';
import { isIP } from 'node:net';
import { ownDomainOf } from '../../shared/own-domain.ts';

export const ES256 = -7;

const FLAG_UP = 0x01; // somebody is there
const FLAG_UV = 0x04; // the user was verified
const FLAG_BE = 0x08; // the passkey may be synced to other devices
const FLAG_BS = 0x10; // and counts as synced
const FLAG_AT = 0x40; // the new key follows
const ASSERTED = FLAG_UP | FLAG_UV | FLAG_BE | FLAG_BS;

const AAGUID = Buffer.alloc(16);

export type NewCredential = {
  credentialId: Buffer;
  /** Only the scalar: 32 bytes. */
  privateKey: Buffer;
  publicKeyDER: Buffer;
  authData: Buffer;
  attestationObject: Buffer;
};

export function createCredential(rpId: string): NewCredential {
  const key = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const { x, y, d } = key.privateKey.export({ format: 'jwk' }) as { x: string; y: string; d: string };
  const credentialId = randomBytes(32);
  const length = Buffer.alloc(2);
  length.writeUInt16BE(credentialId.length);
  const cosePublicKey = cbor(
    new Map<number, unknown>([
      [1, 2], // two coordinates
      [3, ES256],
      [-1, 1], // P-256
      [-2, fromBase64Url(x)],
      [-3, fromBase64Url(y)],
    ]),
  );
  const authData = buildAuthData(
    rpId,
    ASSERTED | FLAG_AT,
    Buffer.concat([AAGUID, length, credentialId, cosePublicKey]),
  );
  return {
    credentialId,
    privateKey: fromBase64Url(d),
    publicKeyDER: key.publicKey.export({ format: 'der', type: 'spki' }),
    authData,
    attestationObject: cbor(
      new Map<string, unknown>([
        ['fmt', 'none'],
        ['attStmt', new Map()],
        ['authData', authData],
      ]),
    ),
  };
}

export function getAssertion(
  rpId: string,
  privateKey: Uint8Array,
  clientData: Uint8Array,
): { authData: Buffer; signature: Buffer } {
  const authData = buildAuthData(rpId, ASSERTED);
  const signed = Buffer.concat([authData, sha256(clientData)]);
  return { authData, signature: sign('sha256', signed, { key: keyOf(privateKey), dsaEncoding: 'der' }) };
}

/** A site may use its own domain and its parents, but none shared by unrelated sites, such as "co.uk", and no part of an IP address. */
export function isRpIdValidForOrigin(rpId: string, host: string): boolean {
  if (!rpId || !host) return false;
  if (rpId === host) return true;
  return isIP(host) === 0 && host.endsWith(`.${rpId}`) && rpId.includes('.') && ownDomainOf(rpId) !== null;
}

export const toBase64Url = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64url');
export const fromBase64Url = (text: string): Buffer => Buffer.from(text, 'base64url');

/** The counter stays at 0, which tells sites that there is none: synced copies of a passkey can't share a counter. */
function buildAuthData(rpId: string, flags: number, attested: Uint8Array = Buffer.alloc(0)): Buffer {
  return Buffer.concat([sha256(rpId), Buffer.of(flags), Buffer.alloc(4), attested]);
}

function keyOf(scalar: Uint8Array) {
  const pair = createECDH('prime256v1');
  pair.setPrivateKey(scalar);
  const point = pair.getPublicKey(); // 0x04, then both coordinates
  const [x, y, d] = [point.subarray(1, 33), point.subarray(33), scalar].map(toBase64Url) as [string, string, string];
  return createPrivateKey({ key: { kty: 'EC', crv: 'P-256', x, y, d } satisfies JsonWebKey, format: 'jwk' });
}

const sha256 = (content: string | Uint8Array): Buffer => createHash('sha256').update(content).digest();

/** The subset of CBOR that authenticators use: integers, strings, bytes, and maps, in the order given. */
function cbor(value: unknown): Buffer {
  if (typeof value === 'number') return value < 0 ? head(1, -1 - value) : head(0, value);
  if (typeof value === 'string') return Buffer.concat([head(3, Buffer.byteLength(value)), Buffer.from(value)]);
  if (value instanceof Uint8Array) return Buffer.concat([head(2, value.length), value]);
  const entries = [...(value as Map<unknown, unknown>)];
  return Buffer.concat([head(5, entries.length), ...entries.flat().map(cbor)]);
}

function head(major: number, count: number): Buffer {
  const kind = major << 5;
  if (count < 24) return Buffer.of(kind | count);
  if (count < 0x100) return Buffer.of(kind | 24, count);
  return Buffer.of(kind | 25, count >> 8, count & 0xff);
}
