/**
 * What someone has typed in an account's pages, for those that show the same tabs later: a window may close before the others, and the
 * system may end the browser without asking anyone. For the next start, it is encrypted with the keyring's key; without a keyring,
 * nothing is written.
 */
import type { Secrets } from '../../platform/index.ts';
import type { WrittenField } from '../../shared/writing.ts';
import { createFileWriter, type FileWriter, readJson } from '../base/files.ts';

/** The names under which someone has signed in to the hosts of a site. */
export type Members = Record<string, string>;

/**
 * `members`: who was signed in to the site, if known. `title`: set if the page was the response to a form. Wikis, for example, open all their
 * articles for editing at one address that way.
 */
export type Words = { url: string; fields: WrittenField[]; members?: Members; title?: string };
/** `isLeft`: its page is gone. */
type Letter = Words & { windowId: string; isLeft: boolean };

/** Popups are listed like tabs, with ids that begin with that of the tab below. */
const OVER = ' popup';
export const inPopup = (id: string): string => id + OVER;
export const tabWith = (id: string): string => id.split(OVER)[0]!;
export const isInPopup = (id: string): boolean => id.includes(OVER);

/** `closed`: the tab can be reopened from this entry. `isBehind`: the tab has gone on from its page. */
type Stored = [tabId: string, Words & { windowId?: string; closed?: string; isBehind?: boolean }];

type Content = { letters: Stored[]; members: [host: string, member: string][] };

const DELAY_MS = 2000;
const MOST_MEMBERS = 500;
const MOST_CLOSED = 50;
/** Pages for each tab. */
const MOST_BEHIND = 10;

export class LastLetters {
  readonly #file: string | null;
  readonly #secrets: Secrets;
  /** Whether the tab is open, even if it is asleep. */
  readonly #isTab: (tabId: string) => boolean;
  /** By tab, oldest first. Each window has a page of its own for the tab. */
  readonly #letters = new Map<string, Letter[]>();
  /** What was written in pages from which each tab has gone on, oldest first. */
  readonly #behind = new Map<string, Words[]>();
  /** The entries from which closed tabs can be reopened, by tab, oldest first. */
  readonly #closed = new Map<string, string>();
  /**
   * Who has signed in to each host last, as far as we saw it, oldest first: colleagues may use one account of the browser, and sign in to
   * sites by turns.
   */
  readonly #members = new Map<string, string>();
  readonly #writer: FileWriter | null;
  #isRead = false;

  constructor(file: string | null, secrets: Secrets, isTab: (tabId: string) => boolean) {
    this.#file = file;
    this.#secrets = secrets;
    this.#isTab = isTab;
    const sealed = () => {
      const letters: Stored[] = [...this.#letters].flatMap(([tabId, ofTab]) =>
        ofTab.map(
          ({ isLeft: _, ...letter }): Stored => [tabId, { ...letter, closed: this.#closed.get(tabWith(tabId)) }],
        ),
      );
      for (const [tabId, behind] of this.#behind)
        for (const words of behind)
          letters.push([tabId, { ...words, isBehind: true, closed: this.#closed.get(tabWith(tabId)) }]);
      const content: Content = { letters, members: [...this.#members] };
      return { sealed: Buffer.from(secrets.encrypt(JSON.stringify(content))).toString('base64') };
    };
    this.#writer = file ? createFileWriter(file, sealed, { delayMs: DELAY_MS, secret: true }) : null;
  }

  set(tabId: string, windowId: string, { url, fields, members, title }: Words): void {
    this.#read();
    const letter = { url, fields, windowId, isLeft: false, ...(members && { members }), ...(title && { title }) };
    this.#keep(tabId, [...this.#others(tabId, windowId), letter]);
    this.#save();
  }

  /** The window's page is gone, but not because its text was discarded. */
  leave(tabId: string, windowId: string): void {
    for (const letter of this.#of(tabId)) if (letter.windowId === windowId) letter.isLeft = true;
    this.#save();
  }

  /** The text left by the tab's last page in this window, or else in another one. Returned only once. */
  take(tabId: string, windowId: string): Words | undefined {
    this.#read();
    const left = this.#of(tabId).filter(({ isLeft }) => isLeft);
    const letter = left.find((one) => one.windowId === windowId) ?? left.at(-1);
    if (letter) Object.assign(letter, { windowId, isLeft: false });
    return letter;
  }

  /** The tab has gone on to another page. */
  putBehind(tabId: string, words: Words): void {
    this.#read();
    this.#behind.set(tabId, [...this.#otherBehind(tabId, words.url), words].slice(-MOST_BEHIND));
    this.#save();
  }

  behind(tabId: string, url: string): Words | undefined {
    this.#read();
    return this.#behind.get(tabId)?.find((one) => one.url === url);
  }

  forgetBehind(tabId: string, url: string): void {
    if (!this.behind(tabId, url)) return;
    this.#behind.set(tabId, this.#otherBehind(tabId, url));
    this.#save();
  }

  #otherBehind = (tabId: string, url: string): Words[] =>
    (this.#behind.get(tabId) ?? []).filter((one) => one.url !== url);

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
    const ids = [...this.#letters.keys(), ...this.#behind.keys()].filter((id) => tabWith(id) === before);
    if (before === undefined || ids.length === 0) return;
    this.#closed.delete(before);
    this.#closed.set(tabId, entry); // the list of tabs may learn of it only later
    for (const id of new Set(ids)) {
      const [letters, behind] = [this.#of(id), this.#behind.get(id)];
      this.#letters.delete(id);
      this.#behind.delete(id);
      const newId = id.replace(before, tabId);
      this.#keep(
        newId,
        letters.map((letter) => ({ ...letter, isLeft: true })),
      );
      if (behind) this.#behind.set(newId, behind);
    }
    this.#save();
  }

  forgetClosed(): void {
    this.#read();
    this.#closed.clear();
    this.#behind.clear(); // nobody who goes back later should find it
    this.#save();
  }

  delete(tabId: string, windowId: string): void {
    this.#read();
    this.#keep(tabId, this.#others(tabId, windowId));
    this.#save();
  }

  signedIn(host: string, member: string): void {
    this.#read();
    if (this.#members.get(host) === member) return;
    this.#members.delete(host);
    this.#members.set(host, member);
    if (this.#members.size > MOST_MEMBERS) this.#members.delete(this.#members.keys().next().value!);
    this.#save();
  }

  membersOf(site: string): Members | undefined {
    this.#read();
    const found = [...this.#members].filter(([host]) => host === site || host.endsWith(`.${site}`));
    return found.length > 0 ? Object.fromEntries(found) : undefined;
  }

  close(): void {
    this.#writer?.close();
  }

  #of(tabId: string): Letter[] {
    return this.#letters.get(tabId) ?? [];
  }

  #others(tabId: string, windowId: string): Letter[] {
    return this.#of(tabId).filter((letter) => letter.windowId !== windowId);
  }

  #keep(tabId: string, letters: Letter[]): void {
    if (letters.length > 0) this.#letters.set(tabId, letters);
    else this.#letters.delete(tabId);
  }

  #save(): void {
    const isGone = (tabId: string) => !this.#isTab(tabWith(tabId)) && !this.#closed.has(tabWith(tabId));
    for (const tabId of this.#behind.keys()) if (isGone(tabId)) this.#behind.delete(tabId);
    for (const [tabId, letters] of this.#letters)
      if (isGone(tabId))
        this.#keep(
          tabId,
          letters.filter(({ isLeft }) => !isLeft),
        );
    if (this.#secrets.available) this.#writer?.schedule();
  }

  /** The keyring may open long after startup, when the user has entered its password. */
  #read(): void {
    if (this.#isRead || !this.#file || !this.#secrets.available) return;
    this.#isRead = true;
    const content = readJson(this.#file, (content) => {
      const { sealed } = content as { sealed: string };
      return JSON.parse(this.#secrets.decrypt(Buffer.from(sealed, 'base64'))) as Content | Stored[];
    });
    const { letters, members } = Array.isArray(content) ? { letters: content, members: [] } : (content ?? {});
    const since = [...this.#members];
    this.#members.clear();
    for (const [host, member] of [...(members ?? []), ...since]) this.#members.set(host, member);
    const written = new Set(this.#letters.keys());
    for (const [tabId, { closed, windowId = '', isBehind, ...words }] of letters ?? []) {
      if (closed) this.#closed.set(tabWith(tabId), closed);
      if (isBehind) this.#behind.set(tabId, [...(this.#behind.get(tabId) ?? []), words]);
      if (isBehind || written.has(tabId)) continue;
      this.#keep(tabId, [...this.#of(tabId), { ...words, windowId, isLeft: true }]);
    }
  }
}
