/**
 * The passkeys of one account: a file in which each private key is encrypted with the system keyring's key. It is read anew for every
 * request, so that no key stays in memory.
 */
import type { Secrets } from '../../platform/index.ts';
import type { Passkey } from '../../shared/records.ts';
import { isDamaged, markDamaged, readBytes, readJson, writeJsonAtomic } from '../base/files.ts';

export type StoredPasskey = {
  credentialId: string;
  rpId: string;
  /** The site's own id for the user; may be empty. */
  userHandle: string;
  userName: string;
  userDisplayName: string;
  privateKey: string;
  /** False only in old files of the default account. */
  encrypted: boolean;
  createdAt: number;
  lastUsed: number;
};

/** A passkey with its unencrypted key, as sent to the account's other devices. */
export type PasskeyExport = Omit<StoredPasskey, 'privateKey' | 'encrypted' | 'lastUsed'> & {
  privateKeyRaw: Uint8Array;
};

/** What the stores of all accounts share. The two subclasses below decide how to read the file and what may be stored. */
export abstract class PasskeyStore {
  protected readonly file: string;
  protected readonly secrets: Secrets;
  readonly #now: () => number;

  constructor(file: string, secrets: Secrets, { now = Date.now } = {}) {
    this.file = file;
    this.secrets = secrets;
    this.#now = now;
  }

  protected abstract read(): StoredPasskey[];
  protected abstract write(credentials: StoredPasskey[]): void;

  get available(): boolean {
    return this.secrets.available;
  }

  /** False while the file can't be read, since it may contain passkeys. */
  get isEmpty(): boolean {
    return this.read().length === 0 && !isDamaged(this.file);
  }

  wrapKey(raw: Uint8Array): { blob: string; encrypted: true } {
    this.requireKeyring();
    const text = Buffer.from(raw).toString('base64');
    return { blob: Buffer.from(this.secrets.encrypt(text)).toString('base64'), encrypted: true };
  }

  unwrapKey(blob: string, encrypted: boolean): Uint8Array {
    const bytes = Buffer.from(blob, 'base64');
    if (!encrypted) return bytes;
    this.requireKeyring();
    return Buffer.from(this.secrets.decrypt(bytes), 'base64');
  }

  /** Adds a passkey, replacing any with the same id. */
  add(passkey: StoredPasskey): void {
    this.write([...this.read().filter(({ credentialId }) => credentialId !== passkey.credentialId), passkey]);
  }

  /** The site's passkeys, most recently used first. */
  listForRp(rpId: string): StoredPasskey[] {
    return usedLastFirst(this.read().filter((passkey) => passkey.rpId === rpId));
  }

  /** The site's most recently used passkey. If `allowed` isn't empty, only those count. */
  find(rpId: string, allowed: readonly string[]): StoredPasskey | undefined {
    return this.listForRp(rpId).find(({ credentialId }) => allowed.length === 0 || allowed.includes(credentialId));
  }

  anyExist(rpId: string, ids: readonly string[]): boolean {
    return ids.length > 0 && this.find(rpId, ids) !== undefined;
  }

  touch(credentialId: string): void {
    const all = this.read();
    const used = all.find((passkey) => passkey.credentialId === credentialId);
    if (!used) return;
    used.lastUsed = this.#now();
    this.write(all);
  }

  remove(credentialId: string): boolean {
    const all = this.read();
    const left = all.filter((passkey) => passkey.credentialId !== credentialId);
    if (left.length === all.length) return false;
    this.write(left);
    return true;
  }

  listAllMeta(): Passkey[] {
    return usedLastFirst(this.read()).map(
      ({ credentialId, rpId, userName, userDisplayName, createdAt, lastUsed }): Passkey => ({
        credentialId,
        rpId,
        userName,
        userDisplayName,
        createdAt,
        lastUsed,
      }),
    );
  }

  requireKeyring(): void {
    if (!this.secrets.available) throw new Error('NotSupportedError: secure passkey storage is unavailable');
  }
}

/** The passkeys of the default account, synced with the user's other devices. */
export class DefaultPasskeyStore extends PasskeyStore {
  /** Called with the id of each passkey created here. */
  #localAdd: ((credentialId: string) => void) | null = null;
  /** Called after a passkey is deleted here. */
  #localRemove: (() => void) | null = null;

  protected read(): StoredPasskey[] {
    return (
      readJson(this.file, (value) => {
        const { credentials } = value as { credentials?: unknown };
        if (!Array.isArray(credentials)) return null;
        const whole = credentials.filter(isPasskey);
        if (whole.length < credentials.length) markDamaged(this.file);
        return whole;
      }) ?? []
    );
  }

  protected write(credentials: StoredPasskey[], deleted = this.deletedIds): void {
    const document = { version: 1, credentials, ...(deleted.length > 0 && { deleted }) };
    writeJsonAtomic(this.file, document, { secret: true, precious: true, indent: 2 });
  }

  /** The ids of deleted passkeys. Saved together with the deletion, or another device would bring the passkey back. */
  get deletedIds(): string[] {
    return (
      readJson(this.file, (value) => {
        const { deleted } = value as { deleted?: unknown };
        return Array.isArray(deleted) ? deleted.filter((id) => typeof id === 'string') : [];
      }) ?? []
    );
  }

  override remove(credentialId: string): boolean {
    const all = this.read();
    const left = all.filter((passkey) => passkey.credentialId !== credentialId);
    if (left.length === all.length) return false;
    this.write(left, [...this.deletedIds, credentialId]);
    this.#localRemove?.();
    return true;
  }

  override add(passkey: StoredPasskey, { fromSync = false } = {}): void {
    super.add(passkey);
    if (fromSync) return;
    try {
      this.#localAdd?.(passkey.credentialId);
    } catch (error) {
      console.warn('[passkeys] could not sync a new passkey:', error);
    }
  }

  setOnLocalAdd(hook: (credentialId: string) => void): void {
    this.#localAdd = hook;
  }

  setOnLocalRemove(hook: () => void): void {
    this.#localRemove = hook;
  }

  exportAll(): PasskeyExport[] {
    return this.read().map((passkey) => this.#exported(passkey));
  }

  exportOne(credentialId: string): PasskeyExport | undefined {
    const found = this.read().find((passkey) => passkey.credentialId === credentialId);
    return found && this.#exported(found);
  }

  hasCredential(credentialId: string): boolean {
    return this.read().some((passkey) => passkey.credentialId === credentialId);
  }

  /** Adds a passkey from another device. Never overwrites one that is already here. */
  importCredential({ privateKeyRaw, ...passkey }: PasskeyExport): void {
    if (this.hasCredential(passkey.credentialId)) return;
    const { blob, encrypted } = this.wrapKey(privateKeyRaw);
    this.add({ ...passkey, privateKey: blob, encrypted, lastUsed: passkey.createdAt }, { fromSync: true });
  }

  #exported({ privateKey, encrypted, lastUsed: _, ...passkey }: StoredPasskey): PasskeyExport {
    return { ...passkey, privateKeyRaw: this.unwrapKey(privateKey, encrypted) };
  }
}

const PROFILE_STORE_MAX_BYTES = 8 * 1024 * 1024;
const PROFILE_CREDENTIAL_LIMIT = 5000;
// Not "InvalidStateError", which would tell pages that a passkey already exists.
const INVALID = 'NotAllowedError: profile passkey store is invalid';

/** The passkeys of any other account. An invalid file is neither used nor changed. */
export class ProfilePasskeyStore extends PasskeyStore {
  protected read(): StoredPasskey[] {
    this.requireKeyring();
    const found = readBytes(this.file, check);
    if (!found && isDamaged(this.file)) throw new Error(INVALID);
    return found ?? [];
  }

  protected write(credentials: StoredPasskey[]): void {
    const document = { version: 1, credentials };
    if (!check(Buffer.from(`${JSON.stringify(document)}\n`)))
      throw new Error('NotAllowedError: the passkey does not fit into the account’s store');
    writeJsonAtomic(this.file, document, { secret: true, precious: true });
  }

  override unwrapKey(blob: string, encrypted: boolean): Uint8Array {
    if (!encrypted) throw new Error('NotAllowedError: unencrypted profile passkey rejected');
    return super.unwrapKey(blob, encrypted);
  }
}

/** Reads the file's passkeys; null unless all of them are valid. */
function check(content: Buffer): StoredPasskey[] | null {
  if (content.length > PROFILE_STORE_MAX_BYTES) return null;
  const { version, credentials } = JSON.parse(content.toString()) as { version?: unknown; credentials?: unknown };
  const isValid =
    version === 1 &&
    Array.isArray(credentials) &&
    credentials.length <= PROFILE_CREDENTIAL_LIMIT &&
    credentials.every(validProfileCredential);
  return isValid ? (credentials as StoredPasskey[]) : null;
}

function validProfileCredential(value: unknown): boolean {
  if (!isPasskey(value)) return false;
  const within = (text: string, least: number, most: number) => text.length >= least && text.length <= most;
  const { credentialId, rpId, userHandle, userName, userDisplayName, privateKey, encrypted } = value;
  return (
    within(credentialId, 1, 512) &&
    within(rpId, 1, 253) &&
    within(userHandle, 0, 1024) &&
    within(userName, 0, 320) &&
    within(userDisplayName, 0, 320) &&
    within(privateKey, 1, 16_384) &&
    encrypted &&
    [value.createdAt, value.lastUsed].every((time) => Number.isSafeInteger(time) && time >= 0)
  );
}

const TEXTS = ['credentialId', 'rpId', 'userHandle', 'userName', 'userDisplayName', 'privateKey'] as const;

function isPasskey(value: unknown): value is StoredPasskey {
  const passkey = (value ?? {}) as Record<string, unknown>;
  return (
    TEXTS.every((name) => typeof passkey[name] === 'string') &&
    typeof passkey.encrypted === 'boolean' &&
    typeof passkey.createdAt === 'number' &&
    typeof passkey.lastUsed === 'number'
  );
}

const usedLastFirst = (passkeys: StoredPasskey[]) => passkeys.toSorted((a, b) => b.lastUsed - a.lastUsed);
