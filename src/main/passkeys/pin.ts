/** The PIN that guards an account's passkeys. Only its scrypt hash is kept; one entry opens them for five minutes. */
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import { isDamaged, readBytes, readJson, writeJsonAtomic } from '../base/files.ts';

export const UV_UNLOCK_MS = 5 * 60_000;
export const LEAST_PIN = 4;

/** Returns the PIN that the user typed, or null if they declined. */
export type AskForPin = (mode: 'create' | 'enter', line: string) => Promise<string | null>;

export type Verification = {
  /** Milliseconds since the epoch. */
  unlockedUntil: number;
  /** The open PIN dialog. Other requests wait for it and may share its result. */
  asking?: Promise<unknown> | undefined;
};

/** An account's passkeys, with the PIN that protects them. */
export type Guarded = { pinFile: string; store: { readonly isEmpty: boolean }; verification: Verification };

export async function verifyUser(
  guarded: Guarded,
  line: string,
  ask: AskForPin,
  { now = Date.now } = {},
): Promise<boolean> {
  const { pinFile, verification } = guarded;
  while (verification.asking) await verification.asking;
  if (now() < verification.unlockedUntil) return true;
  const check = async () => {
    const hasPin = pinGuards(guarded);
    const pin = await ask(hasPin ? 'enter' : 'create', line);
    if (pin === null || pin.length < LEAST_PIN) return false;
    if (hasPin && !(await verifyPin(pin, pinFile))) return false;
    if (!hasPin) await savePin(pin, pinFile);
    verification.unlockedUntil = now() + UV_UNLOCK_MS;
    return true;
  };
  const answer = check();
  verification.asking = answer.catch(() => {});
  try {
    return await answer;
  } finally {
    verification.asking = undefined;
  }
}

/** Whether a PIN is set. An unreadable file counts: a new PIN must not unlock what the old one protects. */
export const pinIsSet = (file: string): boolean => readBytes(file, (content) => content) !== null || isDamaged(file);

/**
 * Whether the PIN protects any passkey. If none is left, nobody is asked for the PIN, and a new one can be chosen. So a user who forgot it
 * can delete all passkeys.
 */
export const pinGuards = ({ pinFile, store }: Pick<Guarded, 'pinFile' | 'store'>): boolean =>
  pinIsSet(pinFile) && !store.isEmpty;

export async function savePin(pin: string, file: string): Promise<void> {
  const salt = randomBytes(16);
  const hash = await hashOf(pin, salt);
  writeJsonAtomic(
    file,
    { v: 1, salt: salt.toString('base64'), hash: hash.toString('base64') },
    { secret: true, precious: true },
  );
}

export async function verifyPin(pin: string, file: string): Promise<boolean> {
  const record = readJson(file, (value) => value as { salt?: unknown; hash?: unknown });
  if (typeof record?.salt !== 'string' || typeof record.hash !== 'string') return false;
  const known = Buffer.from(record.hash, 'base64');
  const hash = await hashOf(pin, Buffer.from(record.salt, 'base64'));
  return known.length === hash.length && timingSafeEqual(known, hash);
}

const hashOf = (pin: string, salt: Buffer): Promise<Buffer> =>
  promisify<string, Buffer, number, object, Buffer>(scrypt)(pin, salt, 32, { N: 16_384, r: 8, p: 1 });
