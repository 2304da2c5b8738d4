/** The tokens that providers have issued, each encrypted with the system's keyring. The client and the sidecar share them. */
import { readJson, writeJsonAtomic } from '../../main/base/files.ts';
import type { Secrets } from '../../platform/index.ts';

type Sealed = Record<string, string>;

export class PublishSecrets {
  readonly #file: string;
  readonly #keyring: Secrets;

  constructor(file: string, keyring: Secrets) {
    this.#file = file;
    this.#keyring = keyring;
  }

  get(key: string): string | null {
    const sealed = this.#read()[key];
    return sealed === undefined ? null : this.#keyring.decrypt(Buffer.from(sealed, 'base64'));
  }

  set(key: string, value: string): void {
    this.#write({ ...this.#read(), [key]: Buffer.from(this.#keyring.encrypt(value)).toString('base64') });
  }

  clear(key: string): void {
    const { [key]: _gone, ...rest } = this.#read();
    this.#write(rest);
  }

  keys(): string[] {
    return Object.keys(this.#read());
  }

  clearAll(): void {
    this.#read(); // throws without a keyring, before anything is deleted
    this.#write({});
  }

  #read(): Sealed {
    if (!this.#keyring.available) throw new Error('Secrets can’t be stored without the system’s keyring.');
    const stored = readJson(this.#file, (value) =>
      value && typeof value === 'object' && !Array.isArray(value) ? (value as Sealed) : null,
    );
    // A key may have the same name as a member of `Object.prototype`.
    return Object.assign(Object.create(null) as Sealed, stored);
  }

  #write(sealed: Sealed): void {
    writeJsonAtomic(this.#file, sealed, { secret: true, precious: true });
  }
}
