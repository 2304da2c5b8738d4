import type { Contents } from '../contents.ts';
import type { Unlisten } from '../events.ts';
import type * as api from '../session.ts';
import type { Fields } from './connection.ts';
import type { CookieMirror } from './cookie-mirror.ts';
import { type CookieCommand, type CookieSource, PartitionCookies } from './cookies.ts';
import type { Page } from './page.ts';

/** The engine's name of the default identity's partition; without one its storage would not be kept. */
export const DEFAULT_PARTITION = 'persist:default';

export type SessionParts = {
  mirror: CookieMirror;
  watched: CookieSource['watched'];
  borrow<T>(session: PartitionSession, work: (command: CookieCommand) => Promise<T>): Promise<T>;
};

export class PartitionSession implements api.Session {
  readonly partition: string;
  readonly pages = new Set<Page>();
  readonly cookies: PartitionCookies;
  readonly #service: string;

  constructor(partition: string, { mirror, watched, borrow }: SessionParts) {
    this.partition = partition;
    this.#service = new URL(watched.url).hostname;
    this.cookies = new PartitionCookies({
      partition, mirror, watched,
      live: () => this.#command(),
      borrow: (work) => borrow(this, work),
    });
  }

  /** What a new page of this session is told before it asks for its first address. */
  preparations(): { method: string; params: Fields }[] {
    return this.cookies.takePending();
  }

  /** A page of this session lives from now on. */
  add(page: Page): void {
    this.pages.add(page);
    page.once('destroyed', () => this.pages.delete(page));
    if (page.kind === 'chrome' || page.kind === 'small') return;
    const look = () => void this.cookies.look();
    page.on('committed', ({ url, mainFrame }) => { if (mainFrame && isWithin(url, this.#service)) look(); });
    page.on('finished-load', () => { if (isWithin(page.url, this.#service)) look(); });
  }

  #command(): CookieCommand | null {
    for (const { target, kind } of this.pages) {
      if (target && kind !== 'chrome' && kind !== 'small') return (method, params) => target.connection.send(method, params, target.sessionId);
    }
    return null;
  }

  get persistent(): boolean {
    return this.partition === '' || this.partition.startsWith('persist:');
  }

  get enginePartition(): string {
    return this.partition || DEFAULT_PARTITION;
  }

  contents(): Contents[] {
    return [...this.pages];
  }

  // In work beside this file (by DESKTOP): permissions.ts, certificates.ts, downloads.ts, page windows and hidden pages.
  // Not taken: cookies, requests, served addresses, storage, popups, the engine's second start.
  onPermissionRequest(): void {}
  onPermissionCheck(): void {}
  onCertificateError(): void {}
  onDisplayMedia(): void {}
  async captureSources(): Promise<api.CaptureSource[]> { return []; }
  onDownload(): Unlisten { return () => {}; }
  onRequest(): Unlisten { return () => {}; }
  onResponse(): Unlisten { return () => {}; }
  serve(): Unlisten { return () => {}; }
  async clearStorage(): Promise<void> {}
  addWordToDictionary(): boolean { return false; }
}

export class PartitionSessions implements api.Sessions {
  readonly #sessions = new Map<string, PartitionSession>();
  readonly #parts: SessionParts;

  constructor(parts: SessionParts) {
    this.#parts = parts;
  }

  of(partition: string): PartitionSession {
    let session = this.#sessions.get(partition);
    if (!session) this.#sessions.set(partition, session = new PartitionSession(partition, this.#parts));
    return session;
  }

  get default(): PartitionSession {
    return this.of('');
  }
}

function isWithin(address: string, host: string): boolean {
  const name = URL.parse(address)?.hostname ?? '';
  return name === host || name.endsWith(`.${host}`);
}
