/**
 * What someone has typed in an account's pages, by tab. In case the system ends the browser without asking anyone, it is stored for the next
 * start, encrypted with the keyring's key; without a keyring, nothing is written.
 */
import type { Contents, Secrets } from '../../platform/index.ts';
import type { WrittenField } from '../../shared/writing.ts';
import { createFileWriter, type FileWriter, readJson } from '../base/files.ts';

/** The names under which someone has signed in to the hosts of a site, each with its port if that is not the usual one. */
export type Members = Record<string, string>;

/**
 * `url`: of the page where it was typed, and `members` who was signed in there, if known. `isOver`: that page was a popup over the tab.
 * `isLeft`: the user has left the page on purpose, and only misses the text if they go back there. `page`: where it is, or was until this
 * page ended (`isOpen`). `awaits`: the site has asked for a login since, so the text is for nobody but its writer; first for their name, then
 * for a page that asks for no login.
 */
export type Letter = {
  tabId: string;
  url: string;
  fields: WrittenField[];
  members?: Members;
  isOver?: boolean;
  isLeft?: boolean;
  page?: Contents;
  isOpen?: boolean;
  awaits?: 'name' | 'page';
};

/** `closed`: the tab can be reopened from this entry. */
type Stored = Omit<Letter, 'page' | 'isOpen'> & { closed?: string };
type Content = { unsaved?: Stored[]; members?: [host: string, member: string][] };

const DELAY_MS = 2000;
const MOST_MEMBERS = 500;
const MOST_CLOSED = 50;
/** In characters, for all tabs. The oldest texts are dropped first. */
const MOST_TEXT = 10_000_000;
const MOST_LETTERS = 500;

export class LastLetters {
  readonly #file: string | null;
  readonly #secrets: Secrets;
  /** Whether the tab is open, even if it is asleep. */
  readonly #isTab: (tabId: string) => boolean;
  /** Oldest first. */
  #letters: Letter[] = [];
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
      const unsaved = this.#letters.map(({ page: _, isOpen: __, ...letter }): Stored => {
        const closed = this.#closed.get(letter.tabId);
        return { ...letter, ...(closed && { closed }) };
      });
      const content: Content = { unsaved, members: [...this.#members] };
      return { sealed: Buffer.from(secrets.encrypt(JSON.stringify(content))).toString('base64') };
    };
    this.#writer = file ? createFileWriter(file, sealed, { delayMs: DELAY_MS, secret: true }) : null;
  }

  /** What is being typed in the page. */
  openIn(page: Contents): Letter | undefined {
    return this.#letters.find((letter) => letter.isOpen && letter.page === page);
  }

  /** What is being typed in the tab's pages. Each window has one of its own. */
  openBy(tabId: string): Letter[] {
    return this.#letters.filter((letter) => letter.tabId === tabId && letter.isOpen);
  }

  /** What was typed in earlier pages of the tab, newest first. */
  lostBy(tabId: string): Letter[] {
    this.#read();
    return this.#letters.filter((letter) => letter.tabId === tabId && !letter.isOpen).reverse();
  }

  /** Adds the letter, or changes it. */
  keep(letter: Letter, news: Partial<Letter> = {}): void {
    this.#read();
    Object.assign(letter, news);
    if (!this.#letters.includes(letter)) this.#letters.push(letter);
    this.#save();
  }

  drop(isMeant: (letter: Letter) => boolean): void {
    this.#read();
    this.#letters = this.#letters.filter((letter) => !isMeant(letter));
    this.#save();
  }

  has = (letter: Letter): boolean => this.#letters.includes(letter);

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
    if (before === undefined) return;
    this.#closed.delete(before);
    this.#closed.set(tabId, entry); // the list of tabs may learn of it only later
    for (const letter of this.#letters) if (letter.tabId === before) Object.assign(letter, { tabId, isOpen: false });
    this.#save();
  }

  forgetClosed(): void {
    this.#read();
    this.#closed.clear();
    this.drop(({ isLeft }) => isLeft === true); // nobody who goes back later should find it
  }

  signedIn(host: string, member: string): void {
    this.#read();
    for (const letter of this.#letters) {
      const writer = letter.awaits && letter.members?.[host];
      if (writer) this.keep(letter, { awaits: writer === member ? 'page' : 'name' });
    }
    if (this.#members.get(host) === member) return;
    this.#members.delete(host);
    this.#members.set(host, member);
    if (this.#members.size > MOST_MEMBERS) this.#members.delete(this.#members.keys().next().value!);
    this.#save();
  }

  membersOf(site: string): Members | undefined {
    this.#read();
    const found = [...this.#members].filter(([host]) => `.${host.replace(/:\d+$/, '')}`.endsWith(`.${site}`));
    return found.length > 0 ? Object.fromEntries(found) : undefined;
  }

  close(): void {
    this.#writer?.close();
  }

  #save(): void {
    let room = MOST_TEXT;
    const kept = this.#letters.reverse().filter(({ tabId, isOpen, fields }) => {
      room -= fields.reduce((sum, { text, markup = '' }) => sum + text.length + markup.length, 0);
      return room >= 0 && (isOpen || this.#isTab(tabId) || this.#closed.has(tabId));
    });
    this.#letters = kept.slice(0, MOST_LETTERS).reverse();
    if (this.#secrets.available) this.#writer?.schedule();
  }

  /** The keyring may open long after startup, when the user has entered its password. */
  #read(): void {
    if (this.#isRead || !this.#file || !this.#secrets.available) return;
    this.#isRead = true;
    const content = readJson(this.#file, (content) => {
      const { sealed } = content as { sealed: string };
      return JSON.parse(this.#secrets.decrypt(Buffer.from(sealed, 'base64'))) as Content;
    });
    const since = [...this.#members];
    this.#members.clear();
    for (const [host, member] of [...(content?.members ?? []), ...since]) this.#members.set(host, member);
    const unsaved = content?.unsaved ?? []; // older versions stored something else
    for (const { closed, tabId } of unsaved) if (closed) this.#closed.set(tabId, closed);
    this.#letters.unshift(...unsaved.map(({ closed: _, ...letter }) => letter));
  }
}
