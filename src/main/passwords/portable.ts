/** The file that takes saved logins from one computer to another, encrypted with a passphrase instead of this computer's key. */
import { createCipheriv, createDecipheriv, pbkdf2, randomBytes } from 'node:crypto';
import { promisify } from 'node:util';
import { z } from 'zod';
import type { PortableErrorCode } from '../../shared/bridge/passwords.ts';
import { PASSWORD_VAULT_LIMIT, type StoredCredential } from './credential.ts';

export const PORTABLE_VAULT_MAX_BYTES = 32 * 1024 * 1024;
/**
 * Base64 makes the payload a third larger: 16 MiB become about 21.3 MiB. Half the file limit
 * therefore ensures that a file sealed here can be opened again.
 */
const PAYLOAD_MAX_BYTES = PORTABLE_VAULT_MAX_BYTES / 2;
/**
 * Must stay within the range that `Envelope` accepts, or new files could not be opened.
 */
const ITERATIONS = 600_000;
const FORMAT = 'quib-password-vault';
/**
 * Authenticated but not written to the file. Changing these bytes makes existing files fail to
 * decrypt.
 */
const AAD = Buffer.from(`${FORMAT}/1`);

/** Canonical base64: decoding and re-encoding must give the same text. */
const bytes = (length: number) =>
  z
    .string()
    .max(length * 2)
    .refine((text) => Buffer.from(text, 'base64').toString('base64') === text)
    .transform((text) => Buffer.from(text, 'base64'))
    .refine((decoded) => decoded.length === length);
/**
 * The upper limit on iterations bounds the work a file can demand before its passphrase is tested.
 * Salt, IV and tag leave the schema as buffers of the exact length.
 */
const Envelope = z.object({
  format: z.literal(FORMAT),
  version: z.literal(1),
  kdf: z.object({
    name: z.literal('pbkdf2-sha256'),
    iterations: z.int().min(310_000).max(1_000_000),
    salt: bytes(16),
  }),
  cipher: z.object({ name: z.literal('aes-256-gcm'), iv: bytes(12), tag: bytes(16) }),
  ciphertext: z.string().max(PORTABLE_VAULT_MAX_BYTES * 2),
});
/** Logins are validated one by one on import, so that an invalid one doesn't affect the others. */
const Payload = z.object({ version: z.literal(1), credentials: z.array(z.looseObject({})).max(PASSWORD_VAULT_LIMIT) });

export async function sealPortable(
  credentials: readonly StoredCredential[],
  passphrase: unknown,
): Promise<Buffer | PortableErrorCode> {
  if (!isPassphrase(passphrase)) return 'invalid-passphrase';
  const payload = Buffer.from(JSON.stringify({ version: 1, credentials }));
  if (payload.length > PAYLOAD_MAX_BYTES) return 'too-large';
  // A new salt and IV for each file: GCM must never use the same key and IV twice.
  const salt = randomBytes(16);
  const iv = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', await keyFrom(passphrase, salt, ITERATIONS), iv).setAAD(AAD);
  // `final` has to run before `getAuthTag` is called below, because the tag exists only then.
  const ciphertext = Buffer.concat([cipher.update(payload), cipher.final()]).toString('base64');
  const text = (part: Buffer) => part.toString('base64');
  const file = {
    format: FORMAT,
    version: 1,
    kdf: { name: 'pbkdf2-sha256', iterations: ITERATIONS, salt: text(salt) },
    cipher: { name: 'aes-256-gcm', iv: text(iv), tag: text(cipher.getAuthTag()) },
    ciphertext,
  };
  return Buffer.from(JSON.stringify(file));
}

export async function openPortable(file: Buffer, passphrase: unknown): Promise<object[] | PortableErrorCode> {
  if (file.length > PORTABLE_VAULT_MAX_BYTES) return 'too-large';
  const written = parsed(file);
  const { data: envelope } = Envelope.safeParse(written);
  if (!envelope) {
    // `Object` turns the null of unreadable JSON into an empty object, so this line can't throw. A
    // file with the right format and version 2 is unsupported, but one with version 1 and a bad
    // salt is invalid.
    const { format, version } = Object(written) as { format?: unknown; version?: unknown };
    return format === FORMAT && version !== 1 ? 'unsupported' : 'invalid-format';
  }
  if (!isPassphrase(passphrase)) return 'invalid-passphrase';
  const { kdf, cipher, ciphertext } = envelope;
  const sealed = Buffer.from(ciphertext, 'base64');
  if (sealed.length > PAYLOAD_MAX_BYTES) return 'too-large';
  const key = await keyFrom(passphrase, kdf.salt, kdf.iterations);
  const decipher = createDecipheriv('aes-256-gcm', key, cipher.iv, { authTagLength: 16 });
  decipher.setAAD(AAD).setAuthTag(cipher.tag);
  let payload: Buffer;
  try {
    // `final` throws if the tag doesn't match. A wrong passphrase and a modified file can't be
    // told apart.
    payload = Buffer.concat([decipher.update(sealed), decipher.final()]);
  } catch {
    return 'decrypt-failed';
  }
  return Payload.safeParse(parsed(payload)).data?.credentials ?? 'invalid-format';
}

/**
 * The asynchronous version derives the key off the main thread, which stays responsive meanwhile.
 */
const derive = promisify(pbkdf2);
const keyFrom = (passphrase: string, salt: Buffer, iterations: number): Promise<Buffer> =>
  derive(passphrase, salt, iterations, 32, 'sha256');

function isPassphrase(value: unknown): value is string {
  // Counts UTF-8 bytes, not characters: “ü” six times is 12 bytes and just enough. Anything but a
  // string counts as 0.
  const length = typeof value === 'string' ? Buffer.byteLength(value) : 0;
  return length >= 12 && length <= 1024;
}

/**
 * Null stands for invalid JSON, and both schemas refuse it.
 */
function parsed(content: Buffer): unknown {
  try {
    return JSON.parse(content.toString());
  } catch {
    return null;
  }
}
