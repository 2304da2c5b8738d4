/**
 * The few cookies that have to be readable while their partition has no live page, above all the sign-in cookie. They are encrypted with
 * the key from the desktop's keyring; without a keyring, they are only known for as long as this process runs.
 */
import type { Secrets } from '../desktop.ts';
import type { Cookie } from '../session.ts';
import type { Fields } from './connection.ts';

/** Commands queued for the next page of a partition. */
export type Pending = { method: 'Network.setCookie' | 'Network.deleteCookies'; params: Fields };
type Entry = { cookies: Cookie[]; pending: Pending[] };

/** Content that survives a restart. The provider handles full disks and half-written files. */
export type StoredFile = { read(): Uint8Array | null; write(content: Uint8Array): void };

export class CookieMirror {
  readonly #file: StoredFile;
  readonly #secrets: () => Secrets | null;
  readonly #entries = new Map<string, Entry>();
  /** Set once the file has been read. The keyring may open long after the first request, when the user has typed its password. */
  #isRead = false;
  #saving = false;

  constructor(file: StoredFile, secrets: () => Secrets | null) {
    this.#file = file;
    this.#secrets = secrets;
  }

  /** Null if nothing is known about the partition. */
  read(partition: string): Entry | null {
    return this.#load().get(partition) ?? null;
  }

  write(partition: string, entry: Entry): void {
    this.#load().set(partition, entry);
    this.#save();
  }

  forget(partition: string): void {
    if (this.#load().delete(partition)) this.#save();
  }

  #load(): Map<string, Entry> {
    const secrets = this.#secrets();
    if (this.#isRead || !secrets?.available) return this.#entries;
    this.#isRead = true;
    const sealed = this.#file.read();
    if (!sealed) return this.#entries;
    try {
      const now = Date.now() / 1000;
      for (const [partition, { cookies, pending }] of Object.entries(
        JSON.parse(secrets.decrypt(sealed)) as Record<string, Entry>,
      )) {
        if (this.#entries.has(partition)) continue; // what it had waited for could undo a later sign-out
        // The engine drops session cookies when it exits.
        const kept = cookies.filter(({ expirationDate = 0 }) => expirationDate > now);
        this.#entries.set(partition, { cookies: kept, pending });
      }
    } catch {
      /* sealed with a key that is gone: the next page fills it again */
    }
    return this.#entries;
  }

  #save(): void {
    if (this.#saving) return;
    this.#saving = true;
    setImmediate(() => {
      this.#saving = false;
      const secrets = this.#secrets();
      if (!secrets?.available) return;
      const kept = [...this.#load()].filter(([partition]) => partition === '' || partition.startsWith('persist:'));
      this.#file.write(secrets.encrypt(JSON.stringify(Object.fromEntries(kept))));
    });
  }
}
