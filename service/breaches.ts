/** A few very common passwords, looked up by the first five characters of their hash. */
import { createHash } from 'node:crypto';

const HASHES = ['password', '123456', '123456789', 'qwerty', 'letmein', 'iloveyou', 'Summer2024!', 'correct horse'].map(
  (password) => createHash('sha1').update(password).digest('hex').toUpperCase(),
);

/** One line per hash that starts with the prefix: the rest of the hash, and a count. */
export const breachRange = (prefix: string): string =>
  HASHES.filter((hash) => hash.startsWith(prefix))
    .map((hash) => `${hash.slice(prefix.length)}:1000\r\n`)
    .join('');
