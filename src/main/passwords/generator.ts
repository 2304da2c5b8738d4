/** Strong passwords, and how each account wants them. */
import { randomInt } from 'node:crypto';
import { GENERATED_LENGTH, type PasswordGenerationPolicy } from '../../shared/bridge/passwords.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { VaultError } from './credential.ts';

const DEFAULT_POLICY: PasswordGenerationPolicy = {
  length: GENERATED_LENGTH.usual,
  uppercase: true,
  numbers: true,
  symbols: true,
};

/** Letters and digits that can't be confused. */
const LOWER = 'abcdefghijkmnopqrstuvwxyz';
const UPPER = 'ABCDEFGHJKLMNPQRSTUVWXYZ';
const DIGITS = '23456789';
const SYMBOLS = '!@#$%^&*_-+=';

/** A password with at least one character of each kind. */
export function generateStrongPassword({ length, uppercase, numbers, symbols } = DEFAULT_POLICY): string {
  const kinds = [LOWER, ...(uppercase ? [UPPER] : []), ...(numbers ? [DIGITS] : []), ...(symbols ? [SYMBOLS] : [])];
  const all = kinds.join('');
  // Each of the first positions draws from its own kind and the rest draw from all kinds together.
  // With all four kinds on, index 0 is a lowercase letter, 1 an uppercase one, 2 a digit and 3 a
  // symbol. This needs a length of at least the number of kinds.
  const characters = Array.from({ length }, (_, index) => {
    const kind = kinds[index] ?? all;
    return kind[randomInt(kind.length)]!;
  });
  // Shuffles in place, because otherwise the position would give away the kind of the first
  // characters. `randomInt` excludes its upper bound, so `last + 1` lets a character stay where it
  // is.
  for (let last = length - 1; last > 0; last--) {
    const other = randomInt(last + 1);
    [characters[last], characters[other]] = [characters[other]!, characters[last]!];
  }
  return characters.join('');
}

/** Each account's settings for generated passwords. The file contains no secrets, so it works without a keyring too. */
export class GenerationPolicies {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  get(): PasswordGenerationPolicy {
    // The default is copied so that a caller who changes the result doesn't change the shared
    // constant.
    return readJson(this.#file, readPolicy) ?? { ...DEFAULT_POLICY };
  }

  set(value: unknown): PasswordGenerationPolicy {
    const policy = readPolicy(value);
    // Thrown before the write, so a refused policy leaves the stored one as it was.
    if (!policy) throw new VaultError('invalid', 'Password generation policy is outside allowed bounds');
    writeJsonAtomic(this.#file, policy, { secret: true });
    return policy;
  }
}

function readPolicy(value: unknown): PasswordGenerationPolicy | null {
  // Null and undefined become an empty object, which then fails the checks instead of throwing
  // here.
  const { length, uppercase, numbers, symbols } = (value ?? {}) as Record<string, unknown>;
  const isValid =
    Number.isInteger(length) &&
    (length as number) >= GENERATED_LENGTH.min &&
    (length as number) <= GENERATED_LENGTH.max &&
    [uppercase, numbers, symbols].every((flag) => typeof flag === 'boolean');
  // Only these four fields are copied, so extra properties of the input never reach the file.
  return isValid ? ({ length, uppercase, numbers, symbols } as PasswordGenerationPolicy) : null;
}
