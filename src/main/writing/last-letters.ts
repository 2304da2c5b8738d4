/**
 * What stands in an account's pages, for the next start: the system may end the browser without asking anybody. Sealed with the keyring's key;
 * without a keyring nothing is written.
 */
import type { Secrets } from '../../platform/index.ts';
import type { WrittenField } from '../../shared/writing.ts';
import { createFileWriter, readJson } from '../base/files.ts';

export type Words = { url: string; fields: WrittenField[] };

const DELAY_MS = 2000;

export class LastLetters {
  readonly #file: string;
  readonly #secrets: Secrets;
  /** By tab. */
  readonly #letters = new Map<string, Words>();
  /** Tabs whose words are of the last run, and which have not been opened since. */
  readonly #waiting = new Set<string>();
  readonly #writer: ReturnType<typeof createFileWriter>;
  #isRead = false;

  /** `isTab` says whether there still is such a tab. */
  constructor(file: string, secrets: Secrets, isTab: (tabId: string) => boolean) {
    this.#file = file;
    this.#secrets = secrets;
    this.#writer = createFileWriter(
      file,
      () => {
        for (const tabId of this.#waiting) if (!isTab(tabId)) this.#forget(tabId);
        const letters = Array.from(this.#letters, ([tabId, { url, fields }]) => [tabId, { url, fields }]);
        return { sealed: Buffer.from(secrets.encrypt(JSON.stringify(letters))).toString('base64') };
      },
      { delayMs: DELAY_MS, secret: true },
    );
  }

  /** What the last run has left for the tab. Given out once. */
  take(tabId: string): Words | undefined {
    this.#read();
    return this.#waiting.delete(tabId) ? this.#letters.get(tabId) : undefined;
  }

  set(tabId: string, words: Words): void {
    this.#read();
    this.#waiting.delete(tabId);
    this.#letters.set(tabId, words);
    this.#save();
  }

  delete(tabId: string): void {
    this.#read();
    if (this.#forget(tabId)) this.#save();
  }

  close(): void {
    this.#writer.close();
  }

  #forget(tabId: string): boolean {
    this.#waiting.delete(tabId);
    return this.#letters.delete(tabId);
  }

  #save(): void {
    if (this.#secrets.available) this.#writer.schedule();
  }

  /** The keyring may open long after the start, when the user has typed its password. */
  #read(): void {
    if (this.#isRead || !this.#secrets.available) return;
    this.#isRead = true;
    const left = readJson(this.#file, (content) => {
      const { sealed } = content as { sealed: string };
      return JSON.parse(this.#secrets.decrypt(Buffer.from(sealed, 'base64'))) as [string, Words][];
    });
    for (const [tabId, words] of left ?? []) {
      if (this.#letters.has(tabId)) continue;
      this.#letters.set(tabId, words);
      this.#waiting.add(tabId);
    }
  }
}
