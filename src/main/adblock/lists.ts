/** The filter lists as their authors publish them. The last good text of each is kept, and used whenever a list can't be downloaded. */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readJson, replaceFile } from '../base/files.ts';
import { http } from '../base/http.ts';

type Known = Record<string, { tag: string; at: number }>;

const FRESH_MS = 12 * 60 * 60 * 1000;
const MAX_BYTES = 32 * 1024 * 1024;

export class FilterLists {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  /**
   * Fetches lists that may have changed; throws when none is available. Call `done` once the new texts are in use; until then, they count
   * as not fetched.
   */
  async update(addresses: string[]): Promise<{ hasNews: boolean; done(): Promise<void> }> {
    const index = join(this.#folder, 'lists.json');
    const known = readJson(index, (value) => value as Known) ?? {};
    const results = await Promise.allSettled(
      addresses.map(async (address) => {
        const last = known[address];
        if (last && Date.now() - last.at < FRESH_MS) return false;
        const next = await this.#fetch(address, last?.tag);
        known[address] = { tag: next.tag, at: Date.now() };
        return next.isNew;
      }),
    );
    const failed = results.filter((result) => result.status === 'rejected');
    if (failed.length === results.length && failed[0]) throw failed[0].reason;
    return {
      hasNews: results.some((result) => result.status === 'fulfilled' && result.value),
      done: () => replaceFile(index, JSON.stringify(known)).catch(() => {}), // if this fails, the lists are just fetched again
    };
  }

  /** The texts of the lists fetched so far. */
  async texts(addresses: string[]): Promise<string[]> {
    const texts = await Promise.all(addresses.map((address) => readFile(this.#file(address), 'utf8').catch(() => '')));
    return texts.filter(Boolean);
  }

  async #fetch(address: string, tag = ''): Promise<{ tag: string; isNew: boolean }> {
    if (!address.startsWith('https:')) throw new Error('Filter lists are loaded over https only.');
    const reply = await http(address, { headers: tag ? { 'If-None-Match': tag } : {}, maxBytes: MAX_BYTES });
    if (reply.status === 304) return { tag, isNew: false };
    const text = reply.text();
    // A network's sign-in page answers every request with success.
    if (!reply.ok || /^\s*</.test(text)) throw new Error(`${new URL(address).host} did not return a filter list.`);
    await replaceFile(this.#file(address), text);
    return { tag: reply.headers.etag ?? '', isNew: true };
  }

  #file(address: string): string {
    return join(this.#folder, `${createHash('sha256').update(address).digest('hex').slice(0, 16)}.txt`);
  }
}
