/** Pages that have sent notifications, by address. They can send more only while they are open, so the next start loads them at once. */
import { join } from 'node:path';
import { createFileWriter, type FileWriter, readJson } from '../base/files.ts';
import { perIdentity } from '../shell/index.ts';

const MOST_PAGES = 20;

export const notifiers = perIdentity(({ root, ends }) =>
  ends.adopt(new Notifiers(root && join(root, 'notifying-pages.json')), (pages) => pages.close()),
);

class Notifiers {
  /** Oldest first. */
  readonly #pages: Set<string>;
  readonly #writer: FileWriter | null;

  constructor(file: string | null) {
    this.#pages = new Set((file && readJson(file, readPages)) ?? []);
    this.#writer = file ? createFileWriter(file, () => [...this.#pages], { secret: true }) : null;
  }

  add(url: string): void {
    const page = pageOf(url);
    if (this.#pages.has(page)) return;
    this.#pages.add(page);
    if (this.#pages.size > MOST_PAGES) this.#pages.delete(this.#pages.values().next().value!);
    this.#writer?.schedule();
  }

  /** Which of the open tabs' addresses are among them. The others are forgotten. */
  among(urls: string[]): string[] {
    const open = new Set(urls.map(pageOf));
    const closed = [...this.#pages].filter((page) => !open.has(page));
    for (const page of closed) this.#pages.delete(page);
    if (closed.length > 0) this.#writer?.schedule();
    return urls.filter((url) => this.#pages.has(pageOf(url)));
  }

  close(): void {
    this.#writer?.close();
  }
}

/** Many pages keep what they are showing behind the "?" or "#". */
const pageOf = (url: string): string => url.split(/[?#]/, 1)[0]!;

const readPages = (value: unknown): string[] | null =>
  Array.isArray(value) ? value.filter((page) => typeof page === 'string') : null;
