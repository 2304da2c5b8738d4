/**
 * What someone has typed in an account's pages, for those that show the same tabs later: a window may close before the others, and the
 * system may end the browser without asking anyone. For the next start, it is encrypted with the keyring's key; without a keyring,
 * nothing is written.
 */
import type { Secrets } from '../../platform/index.ts';
import type { WrittenField } from '../../shared/writing.ts';
import { createFileWriter, type FileWriter, readJson } from '../base/files.ts';

export type Words = { url: string; fields: WrittenField[] };

const DELAY_MS = 2000;
const MOST_CLOSED = 50;

export class LastLetters {
  readonly #file: string | null;
  readonly #secrets: Secrets;
  /** Whether the tab is open, even if it is asleep. */
  readonly #isTab: (tabId: string) => boolean;
  /** By tab. */
  readonly #letters = new Map<string, Words>();
  /** Tabs whose page is gone. */
  readonly #left = new Set<string>();
  /** The entries from which closed tabs can be reopened, by tab, oldest first. */
  readonly #closed = new Map<string, string>();
  readonly #writer: FileWriter | null;
  #isRead = false;

  constructor(file: string | null, secrets: Secrets, isTab: (tabId: string) => boolean) {
    this.#file = file;
    this.#secrets = secrets;
    this.#isTab = isTab;
    const sealed = () => {
      const letters = Array.from(this.#letters, ([tabId, { url, fields }]) => [
        tabId,
        { url, fields, closed: this.#closed.get(tabId) },
      ]);
      return { sealed: Buffer.from(secrets.encrypt(JSON.stringify(letters))).toString('base64') };
    };
    this.#writer = file ? createFileWriter(file, sealed, { delayMs: DELAY_MS, secret: true }) : null;
  }

  set(tabId: string, words: Words): void {
    this.#read();
    this.#left.delete(tabId);
    this.#letters.set(tabId, words);
    this.#save();
  }

  /** The page is gone, but not because its text was discarded. */
  leave(tabId: string): void {
    if (this.#letters.has(tabId)) this.#left.add(tabId);
    this.#save();
  }

  /** The text left by the tab's last page. Returned only once. */
  take(tabId: string): Words | undefined {
    this.#read();
    return this.#left.delete(tabId) ? this.#letters.get(tabId) : undefined;
  }

  /** The tab closes, but the user can reopen it. */
  closing(tabId: string, entry: string): void {
    this.#read();
    this.#closed.delete(tabId);
    this.#closed.set(tabId, entry);
    if (this.#closed.size > MOST_CLOSED) this.#closed.delete(this.#closed.keys().next().value!);
  }

  /** The tab comes back under another ID. */
  reopen(tabId: string, entry: string): void {
    this.#read();
    const before = this.#closed.entries().find(([, closed]) => closed === entry)?.[0];
    const words = before !== undefined && this.#letters.get(before);
    if (!words) return;
    this.#forget(before);
    this.#closed.delete(before);
    this.#closed.set(tabId, entry); // the list of tabs may learn of it only later
    this.#letters.set(tabId, words);
    this.leave(tabId);
  }

  forgetClosed(): void {
    this.#read();
    this.#closed.clear();
    this.#save();
  }

  delete(tabId: string): void {
    this.#read();
    if (this.#forget(tabId)) this.#save();
  }

  close(): void {
    this.#writer?.close();
  }

  #forget(tabId: string): boolean {
    this.#left.delete(tabId);
    return this.#letters.delete(tabId);
  }

  #save(): void {
    for (const tabId of this.#left) if (!this.#isTab(tabId) && !this.#closed.has(tabId)) this.#forget(tabId);
    if (this.#secrets.available) this.#writer?.schedule();
  }

  /** The keyring may open long after startup, when the user has entered its password. */
  #read(): void {
    if (this.#isRead || !this.#file || !this.#secrets.available) return;
    this.#isRead = true;
    const letters = readJson(this.#file, (content) => {
      const { sealed } = content as { sealed: string };
      return JSON.parse(this.#secrets.decrypt(Buffer.from(sealed, 'base64'))) as [
        string,
        Words & { closed?: string },
      ][];
    });
    for (const [tabId, { closed, ...words }] of letters ?? []) {
      if (this.#letters.has(tabId)) continue;
      if (closed) this.#closed.set(tabId, closed);
      this.#letters.set(tabId, words);
      this.#left.add(tabId);
    }
  }
}
