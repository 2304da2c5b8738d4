/**
 * The saved logins of one account: one file, encrypted with the key from the system's keyring. Each call reads the whole file and each
 * change replaces it, so changes never mix and nothing is half written. A file that can't be read is never overwritten.
 */
import { createHash, randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import type { Secrets } from '../../platform/index.ts';
import type { CredentialMetadata, ImportCounts, ImportedCounts } from '../../shared/bridge/passwords.ts';
import { isDamaged, readBytes, writeFileAtomic } from '../base/files.ts';
import {
  boundedId,
  boundedPassword,
  boundedText,
  canonicalHttpsOrigin,
  isStoredCredential,
  PASSWORD_VAULT_LIMIT,
  type StoredCredential,
  TITLE_LIMIT,
  USERNAME_LIMIT,
  VaultError,
  withoutPassword,
} from './credential.ts';

/** The maximum file size. A larger file can't be read, so none is written. */
const MAX_BYTES = 16 * 1024 * 1024;

export class PasswordVault {
  readonly #file: string;
  readonly #secrets: Pick<Secrets, 'available' | 'encrypt' | 'decrypt'>;
  readonly #now: () => number;
  readonly #createId: () => string;
  readonly #changed: () => void;
  #listed: { mark: string; logins: CredentialMetadata[] } | null = null;

  constructor(
    file: string,
    secrets: Pick<Secrets, 'available' | 'encrypt' | 'decrypt'>,
    { now = Date.now, createId = randomUUID as () => string, changed = () => {} } = {},
  ) {
    this.#changed = changed;
    this.#file = file;
    this.#secrets = secrets;
    this.#now = now;
    this.#createId = createId;
  }

  /** All logins without their passwords, most recently saved first. Requested often, so cached until the file changes. */
  list(): readonly CredentialMetadata[] {
    this.#requireKeyring();
    const mark = this.#mark();
    if (this.#listed?.mark !== mark) this.#listed = { mark, logins: this.#read().map(withoutPassword) };
    return this.#listed.logins;
  }

  /** All logins with their passwords. Only for the main process, which wipes them after use. */
  snapshot(): StoredCredential[] {
    return this.#read();
  }

  /** Saves a login. With an id, updates that login, keeping its password unless a new one is given. Without an id, always adds one. */
  save(login: {
    id?: unknown;
    origin?: unknown;
    username?: unknown;
    password?: unknown;
    title?: unknown;
  }): CredentialMetadata {
    const stored = this.#read();
    const old = login.id ? stored.find(({ id }) => id === login.id) : undefined;
    if (login.id && !old) throw new VaultError('invalid', 'Credential does not exist');
    const fields = {
      origin: canonicalHttpsOrigin(login.origin),
      username: boundedText(login.username, USERNAME_LIMIT),
      password: boundedPassword(login.password || old?.password),
      title: boundedText(login.title ?? '', TITLE_LIMIT),
    };
    if (!old && stored.length >= PASSWORD_VAULT_LIMIT) throw new VaultError('full', 'Password vault is full');
    const now = this.#now();
    const saved = old
      ? { ...old, ...fields, updatedAt: this.#later(old) }
      : { id: this.#createId(), ...fields, createdAt: now, updatedAt: now };
    // A password is saved as soon as it is generated, often before its username is known.
    const isSame = ({ origin, username, password }: StoredCredential) =>
      saved.username !== '' && username === '' && origin === saved.origin && password === saved.password;
    this.#write([saved, ...stored.filter((other) => other !== old && !isSame(other))]);
    return withoutPassword(saved);
  }

  /** False if there is no such login. */
  delete(id: unknown): boolean {
    const wanted = boundedId(id);
    const stored = this.#read();
    const rest = stored.filter((login) => login.id !== wanted);
    if (rest.length === stored.length) return false;
    this.#write(rest);
    return true;
  }

  /** The password of a login. Null if there is no such login or it belongs to another site. */
  secret(id: unknown, expectedOrigin: unknown): string | null {
    const wanted = boundedId(id);
    const origin = canonicalHttpsOrigin(expectedOrigin);
    return this.#read().find((login) => login.id === wanted && login.origin === origin)?.password ?? null;
  }

  previewImport(candidates: readonly unknown[]): ImportCounts {
    const { added, updated, duplicates, rejected } = this.#merge(this.#read(), candidates);
    return { add: added, update: updated, duplicate: duplicates, rejected };
  }

  /** Updates logins with the same site and username, and appends the others. */
  import(candidates: readonly unknown[]): ImportedCounts {
    const logins = this.#read();
    const counts = this.#merge(logins, candidates);
    if (counts.added || counts.updated) this.#write(logins);
    return counts;
  }

  /** Changes with every edit, so that an import and its undo only apply to the vault they were made for. */
  fingerprint(): string {
    return createHash('sha256').update(JSON.stringify(this.#read())).digest('base64');
  }

  /** Replaces all logins with those of an earlier snapshot. */
  restore(snapshot: readonly StoredCredential[]): void {
    if (snapshot.length > PASSWORD_VAULT_LIMIT || !snapshot.every(isStoredCredential)) throw unreadable();
    this.#write(snapshot);
  }

  /**
   * Starts an empty vault when the file can't be read, for example because the keyring lost its key. The old file is kept under another
   * name.
   */
  startOver(): void {
    try {
      this.#read();
    } catch (error) {
      if (!(error instanceof VaultError) || error.code !== 'corrupt') throw error;
      this.#write([]);
    }
  }

  #merge(logins: StoredCredential[], candidates: readonly unknown[]): ImportedCounts {
    const counts = { added: 0, updated: 0, duplicates: 0, rejected: 0 };
    const key = ({ origin, username }: StoredCredential) => `${origin}\0${username}`;
    const places = new Map(logins.map((login, place) => [key(login), place]));
    const seen = new Set<string>();
    const now = this.#now();
    for (const [index, candidate] of candidates.entries()) {
      if (index >= PASSWORD_VAULT_LIMIT || !isStoredCredential(candidate)) {
        counts.rejected++;
        continue;
      }
      const place = places.get(key(candidate));
      const old = place === undefined ? undefined : logins[place]!;
      const { origin, username, password, title } = candidate;
      if (seen.has(key(candidate)) || (old && old.password === password && old.title === title)) counts.duplicates++;
      else if (old) {
        logins[place!] = { ...old, password, title, updatedAt: this.#later(old) };
        counts.updated++;
      } else if (logins.length >= PASSWORD_VAULT_LIMIT) counts.rejected++;
      else {
        const createdAt = Math.min(candidate.createdAt, now);
        logins.push({ id: this.#createId(), origin, username, password, title, createdAt, updatedAt: now });
        counts.added++;
      }
      seen.add(key(candidate));
    }
    return counts;
  }

  /** The time of a change: always later than the previous one, even if the clock was set back. */
  readonly #later = ({ updatedAt }: StoredCredential): number => Math.max(this.#now(), updatedAt + 1);

  #read(): StoredCredential[] {
    this.#requireKeyring();
    const isKnown = this.#listed?.mark === this.#mark(); // this same file was read successfully before
    const found = readBytes(this.#file, (sealed) => {
      if (sealed.length > MAX_BYTES) return null;
      const { version, credentials } = JSON.parse(this.#secrets.decrypt(sealed));
      const isWhole =
        version === 1 &&
        Array.isArray(credentials) &&
        credentials.length <= PASSWORD_VAULT_LIMIT &&
        (isKnown || credentials.every(isStoredCredential));
      return isWhole ? (credentials as StoredCredential[]) : null;
    });
    if (!found && isDamaged(this.#file)) throw unreadable();
    return found ?? [];
  }

  #write(credentials: readonly StoredCredential[]): void {
    this.#requireKeyring();
    const sealed = this.#secrets.encrypt(JSON.stringify({ version: 1, credentials }));
    if (sealed.length > MAX_BYTES) throw new VaultError('full', 'Password vault is full');
    writeFileAtomic(this.#file, sealed, { secret: true, precious: true });
    this.#listed = { mark: this.#mark(), logins: credentials.map(withoutPassword) };
    this.#changed();
  }

  #mark(): string {
    const { ino, size, mtimeNs } = statSync(this.#file, { bigint: true, throwIfNoEntry: false }) ?? {};
    return `${ino} ${size} ${mtimeNs}`;
  }

  #requireKeyring(): void {
    if (!this.#secrets.available)
      throw new VaultError('unavailable', 'Password encryption is unavailable on this device');
  }
}

const unreadable = () => new VaultError('corrupt', 'The encrypted password vault could not be read');
