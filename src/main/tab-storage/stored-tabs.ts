/**
 * What the sites in an account's tabs have in `sessionStorage`, for the next page of each tab. It may contain sign-ins, so the files are
 * encrypted with the keyring's key; without a keyring, nothing is written. Each tab has its own file, which is only read when the tab opens.
 */
import { createHash } from 'node:crypto';
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Secrets } from '../../platform/index.ts';
import { NO_ENTRIES, type StoredSite } from '../../shared/tab-storage.ts';
import { createFileWriter, type FileWriter, readJson } from '../base/files.ts';

/** A purchase may lead through several sites and back. */
const MOST_SITES = 5;
/** How long a closed tab may take to come back. */
export const CLOSED_MS = 30_000;

export class StoredTabs {
  readonly #folder: string | null;
  readonly #secrets: Secrets;
  /** By file name: the sites of each tab that was used in this run, the latest one last. */
  readonly #tabs = new Map<string, StoredSite[]>();
  readonly #writers = new Map<string, FileWriter>();
  /** When the user closed each of these tabs. */
  readonly #closed = new Map<string, number>();

  constructor(folder: string | null, secrets: Secrets) {
    this.#folder = folder;
    this.#secrets = secrets;
  }

  /** Call this before the first `set` for a tab that was open before. */
  of(tabId: string): StoredSite[] {
    const isOver = this.#isOver(tabId);
    this.#closed.delete(tabId);
    if (isOver) this.#drop(nameOf(tabId));
    return this.#read(nameOf(tabId));
  }

  /** The user closes the tab. That ends many sign-ins, even if it is a saved page, which stays in the dock. */
  closing(tabId: string): void {
    this.#closed.set(tabId, performance.now());
  }

  set(tabId: string, { origin, items }: StoredSite): void {
    const name = nameOf(tabId);
    const before = this.#tabs.get(name) ?? [];
    if (!this.#tabs.has(name)) {
      this.#tabs.set(name, before);
      if (this.#secrets.available) this.#remove(name); // of an earlier tab with the same ID
    }
    if ((before.find((site) => site.origin === origin)?.items ?? NO_ENTRIES) === items) return;
    const others = before.filter((site) => site.origin !== origin);
    this.#write(name, items === NO_ENTRIES ? others : [...others, { origin, items }].slice(-MOST_SITES));
  }

  /** The user has deleted what these sites had stored. Returns those that had something. */
  forget(isGone: (origin: string) => boolean): Set<string> {
    const gone = new Set<string>();
    for (const name of this.#names()) {
      const before = this.#read(name);
      const left = before.filter(({ origin }) => !isGone(origin) || !gone.add(origin));
      if (!this.#secrets.available) this.#remove(name); // nobody can tell what is in the file
      if (left.length < before.length) this.#write(name, left);
    }
    return gone;
  }

  /**
   * Drops what all other tabs had. `shown`: those that have a page; they are open, even if they were closed before or the dock does not know
   * them yet. `isLast`: closed tabs no longer come back. Returns whether some still may.
   */
  keepOnly(tabIds: string[], shown: string[], { isLast = false } = {}): boolean {
    const over = new Set([...this.#closed.keys()].filter((id) => isLast || this.#isOver(id)));
    for (const id of over) this.#closed.delete(id);
    const open = new Set([...tabIds.filter((id) => !over.has(id)), ...shown, ...this.#closed.keys()].map(nameOf));
    for (const name of this.#names()) if (!open.has(name)) this.#drop(name);
    return this.#closed.size > 0;
  }

  close(): void {
    for (const writer of this.#writers.values()) writer.close();
  }

  #isOver(tabId: string): boolean {
    return performance.now() - (this.#closed.get(tabId) ?? Number.POSITIVE_INFINITY) > CLOSED_MS;
  }

  #read(name: string): StoredSite[] {
    const known = this.#tabs.get(name);
    if (known || !this.#folder || !this.#secrets.available) return known ?? [];
    const sites =
      readJson(join(this.#folder, name), (content) => {
        const { sealed } = content as { sealed: string };
        return JSON.parse(this.#secrets.decrypt(Buffer.from(sealed, 'base64'))) as StoredSite[];
      }) ?? [];
    this.#tabs.set(name, sites);
    return sites;
  }

  #write(name: string, sites: StoredSite[]): void {
    if (sites.length === 0) return this.#drop(name);
    this.#tabs.set(name, sites);
    if (!this.#folder || !this.#secrets.available) return;
    let writer = this.#writers.get(name);
    if (!writer) {
      const sealed = () => ({
        sealed: Buffer.from(this.#secrets.encrypt(JSON.stringify(this.#tabs.get(name)))).toString('base64'),
      });
      this.#writers.set(name, (writer = createFileWriter(join(this.#folder, name), sealed, { secret: true })));
    }
    writer.schedule();
  }

  #drop(name: string): void {
    this.#tabs.delete(name);
    this.#writers.get(name)?.cancel();
    this.#writers.delete(name);
    this.#remove(name);
  }

  #remove(name: string): void {
    if (this.#folder) rmSync(join(this.#folder, name), { force: true });
  }

  #names(): Set<string> {
    const names = new Set(this.#tabs.keys());
    try {
      for (const file of this.#folder ? readdirSync(this.#folder) : []) names.add(file);
    } catch {
      /* nothing has been written yet */
    }
    return names;
  }
}

const nameOf = (tabId: string): string => `${createHash('sha256').update(tabId).digest('hex').slice(0, 32)}.json`;
