/** The secrets of web apps: texts in a file of ours, encrypted with the system's keyring, separately for each app. */
import { join } from 'node:path';
import { z } from 'zod';
import type { Secrets } from '../../platform/index.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';

const readFile = z.record(z.string(), z.record(z.string(), z.string()));

export class AppSecrets {
  readonly #file: string;
  readonly #secrets: Secrets;
  #sealed: Record<string, Record<string, string>> | null = null;

  constructor(folder: string, secrets: Secrets) {
    this.#file = join(folder, 'app-secrets.json');
    this.#secrets = secrets;
  }

  get(origin: string, key: string): string | null {
    const sealed = this.#of(origin);
    return Object.hasOwn(sealed, key) ? this.#secrets.decrypt(Buffer.from(sealed[key]!, 'base64')) : null;
  }

  /** Throws without a keyring: secrets are never stored unencrypted. */
  set(origin: string, key: string, value: string): void {
    const sealed = Buffer.from(this.#secrets.encrypt(value)).toString('base64');
    this.#write(origin, { ...this.#of(origin), [key]: sealed });
  }

  delete(origin: string, key: string): void {
    const { [key]: removed, ...rest } = this.#of(origin);
    if (removed !== undefined) this.#write(origin, rest);
  }

  list(origin: string): string[] {
    return Object.keys(this.#of(origin));
  }

  #all(): Record<string, Record<string, string>> {
    this.#sealed ??= readJson(this.#file, (value) => readFile.parse(value)) ?? {};
    return this.#sealed;
  }

  #of(origin: string): Record<string, string> {
    const all = this.#all();
    return Object.hasOwn(all, origin) ? all[origin]! : {};
  }

  #write(origin: string, secrets: Record<string, string>): void {
    const { [origin]: _before, ...others } = this.#all();
    this.#sealed = Object.keys(secrets).length > 0 ? { ...others, [origin]: secrets } : others;
    writeJsonAtomic(this.#file, this.#sealed, { secret: true, precious: true });
  }
}
