/**
 * Our own certificate authority, and the certificates that it signs. Node creates keys but no certificates, so the few fields they need
 * are written here. Everything is stored as PEM text.
 */
import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
  sign,
} from 'node:crypto';

export type Identity = { key: string; certificate: string };

export function makeAuthority(name: string): Identity {
  const { privateKey, publicKey } = newKey();
  return write({
    subject: name,
    issuer: name,
    publicKey,
    signer: privateKey,
    privateKey,
    extensions: [
      extension('55 1d 13', sequence(boolean(true)), true),
      extension('55 1d 0f', bits(0x06, 1), true),
      keyId('55 1d 0e', publicKey),
    ],
  });
}

/** A server certificate for the given names; "*.example.test" covers one level. */
export function makeCertificate(names: string[], authority: Identity & { name: string }): Identity {
  const { privateKey, publicKey } = newKey();
  const signer = createPrivateKey(authority.key);
  return write({
    subject: names[0] ?? '',
    issuer: authority.name,
    publicKey,
    signer,
    privateKey,
    extensions: [
      extension('55 1d 13', sequence(), true),
      extension('55 1d 0f', bits(0x80, 7), true),
      extension('55 1d 25', sequence(object('2b 06 01 05 05 07 03 01'))), // for servers
      extension('55 1d 11', sequence(...names.map((name) => field(0x82, Buffer.from(name))))),
      extension('55 1d 23', sequence(field(0x80, keyHash(createPublicKey(signer))))),
    ],
  });
}

/** Identifies a public key as browsers do for pinning. */
export const publicKeyHash = (certificate: string): string =>
  createHash('sha256')
    .update(createPublicKey(certificate).export({ type: 'spki', format: 'der' }))
    .digest('base64');

type Parts = {
  subject: string;
  issuer: string;
  publicKey: KeyObject;
  privateKey: KeyObject;
  signer: KeyObject;
  extensions: Buffer[];
};

/** Far apart: the clock may be wrong when a certificate is made, and right afterward. */
const [VALID_FROM, VALID_TO] = [new Date('2000-01-01'), new Date('2099-12-31')];

function write({ subject, issuer, publicKey, privateKey, signer, extensions }: Parts): Identity {
  const algorithm = sequence(object('2a 86 48 ce 3d 04 03 02')); // ECDSA with SHA-256
  const serial = randomBytes(16);
  serial[0] = (serial[0]! & 0x7f) | 0x40; // positive and full-length
  const body = sequence(
    field(0xa0, field(0x02, Buffer.from([2]))), // version 3
    field(0x02, serial),
    algorithm,
    commonName(issuer),
    sequence(time(VALID_FROM), time(VALID_TO)),
    commonName(subject),
    publicKey.export({ type: 'spki', format: 'der' }),
    field(0xa3, sequence(...extensions)),
  );
  const certificate = sequence(
    body,
    algorithm,
    field(0x03, Buffer.concat([Buffer.from([0]), sign('sha256', body, signer)])),
  );
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    certificate: `-----BEGIN CERTIFICATE-----\n${certificate.toString('base64').replace(/.{1,64}/g, '$&\n')}-----END CERTIFICATE-----\n`,
  };
}

const newKey = () => generateKeyPairSync('ec', { namedCurve: 'P-256' });

/** Tag, length, content: the encoding of everything in a certificate. */
function field(tag: number, content: Uint8Array): Buffer {
  const { length } = content;
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}
const sequence = (...parts: Uint8Array[]) => field(0x30, Buffer.concat(parts));
const object = (id: string) => field(0x06, Buffer.from(id.replaceAll(' ', ''), 'hex'));
const boolean = (value: boolean) => field(0x01, Buffer.from([value ? 0xff : 0]));
const bits = (value: number, unused: number) => field(0x03, Buffer.from([unused, value]));
const commonName = (name: string) =>
  sequence(field(0x31, sequence(object('55 04 03'), field(0x0c, Buffer.from(name)))));
const extension = (id: string, value: Uint8Array, critical = false) =>
  sequence(object(id), ...(critical ? [boolean(true)] : []), field(0x04, value));
const keyHash = (key: KeyObject) =>
  createHash('sha1')
    .update(key.export({ type: 'spki', format: 'der' }))
    .digest();
const keyId = (id: string, key: KeyObject) => extension(id, field(0x04, keyHash(key)));

function time(date: Date): Buffer {
  const text = date.toISOString().replace(/\.\d+|[-:T]/g, ''); // 20300102030405Z
  return date.getUTCFullYear() < 2050 ? field(0x17, Buffer.from(text.slice(2))) : field(0x18, Buffer.from(text));
}
