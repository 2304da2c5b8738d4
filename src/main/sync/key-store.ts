/**
 * The account's key on this device, encrypted with the system's keyring. Each user of the service has their own file, which this
 * person's other browsers on the computer also find.
 */
import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Secrets } from '../../platform/index.ts';
import { forgetFilesIn, readBytes, writeFileAtomic } from '../base/files.ts';
import { quibDir } from '../base/paths.ts';
import type { Shell } from '../shell/index.ts';
import type { SyncKey } from './engine.ts';
import { keyIdFor } from './envelope.ts';

const FILE = 'sync-msk.bin';
const KEY_BYTES = 32;

export const keyStore = ({ platform, userData }: Pick<Shell, 'platform' | 'userData'>): KeyStore =>
  new KeyStore(platform.secrets, quibDir(), userData);

export class KeyStore {
  readonly #secrets: Secrets;
  readonly #home: string;
  readonly #older: { file: string; isShared: boolean }[];

  /** `home` is the user's folder, `userData` this browser's. */
  constructor(secrets: Secrets, home: string, userData: string) {
    this.#secrets = secrets;
    this.#home = home;
    // Older versions kept one key for whoever was signed in. The first user to load it takes over the shared key.
    this.#older = [
      { file: join(home, FILE), isShared: true },
      { file: join(userData, FILE), isShared: false },
    ];
  }

  /** Whether there is a keyring. Without one, anyone could read a key stored here. */
  get available(): boolean {
    return this.#secrets.available;
  }

  /** This user's key. Null if there is none, or if the keyring can't decrypt it. */
  load(userId: string): SyncKey | null {
    const file = this.#file(userId);
    if (!this.available || !file) return null;
    const own = this.#read(file);
    if (own || existsSync(file)) return own;
    for (const { file: older, isShared } of this.#older) {
      const key = this.#read(older);
      if (!key) continue;
      this.save(userId, key.msk);
      if (isShared) rmSync(older, { force: true });
      return key;
    }
    return null;
  }

  /**
   * Saves a key. A different one is kept next to it, since there may be only the service's word that it is void. Call the result to undo
   * this.
   */
  save(userId: string, msk: Uint8Array): () => void {
    const file = this.#file(userId);
    if (!this.available || !file) throw new Error('The sync key can’t be kept without the system’s keyring.');
    const sealed = this.#secrets.encrypt(Buffer.from(msk).toString('base64'));
    const isOther = existsSync(file) && this.#read(file)?.keyId !== keyIdFor(msk);
    const before = isOther ? `${file}.before-${Date.now()}` : null;
    if (before) renameSync(file, before);
    writeFileAtomic(file, sealed, { secret: true, precious: true });
    return () => {
      forgetFilesIn(dirname(file));
      if (before) renameSync(before, file);
      else rmSync(file, { force: true });
    };
  }

  /** Deletes the key, only when the user asks for it. Older files go too, or the key would come back from them. */
  clear(userId: string): void {
    const file = this.#file(userId);
    if (!file) return;
    const folder = dirname(file);
    forgetFilesIn(folder);
    const setAside = existsSync(folder) ? readdirSync(folder).filter((name) => name.startsWith(FILE)) : [];
    for (const path of [...setAside.map((name) => join(folder, name)), ...this.#older.map((older) => older.file)])
      rmSync(path, { force: true });
  }

  /** The file with a user's key. Null for an id that could lead out of the folder. */
  #file(userId: string): string | null {
    const name = userId.trim();
    return !name || name === '.' || name === '..' || /[/\\]/.test(name) ? null : join(this.#home, 'users', name, FILE);
  }

  #read(file: string): SyncKey | null {
    return readBytes(file, (sealed) => {
      const msk = Buffer.from(this.#secrets.decrypt(sealed), 'base64');
      return msk.length === KEY_BYTES ? { msk, keyId: keyIdFor(msk) } : null;
    });
  }
}
