/** The PIN that guards an account's passkeys. Only its scrypt hash is kept; one entry opens them for five minutes. */
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import { isDamaged, readBytes, readJson, writeJsonAtomic } from '../base/files.ts';

export const UV_UNLOCK_MS = 5 * 60_000;
export const LEAST_PIN = 4;

/** Answers the PIN that the user typed, or null when they did not want to. */
export type AskForPin = (mode: 'create' | 'enter', line: string) => Promise<string | null>;

export type Verification = {
  /** Milliseconds since the epoch. */
  unlockedUntil: number;
  /** The box that is open now. Whoever else wants the PIN waits for it, and may be served by its answer. */
  asking?: Promise<unknown> | undefined;
};

/** What the PIN of an account belongs to. */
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

/** Also when its file cannot be read: a new PIN must not open what the old one guards. */
export const pinIsSet = (file: string): boolean => readBytes(file, (content) => content) !== null || isDamaged(file);

/** Who forgot the PIN can delete all passkeys: one that guards nothing is not asked for, and a new one is chosen. */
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
