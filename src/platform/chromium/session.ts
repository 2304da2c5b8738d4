import type { Contents } from '../contents.ts';
import type { Unlisten } from '../events.ts';
import type * as api from '../session.ts';
import type { Page } from './page.ts';

/** The engine's name of the default identity's partition; without one its storage would not be kept. */
export const DEFAULT_PARTITION = 'persist:default';

export class PartitionSession implements api.Session {
  readonly partition: string;
  readonly pages = new Set<Page>();
  readonly cookies = {} as api.Cookies;

  constructor(partition: string) {
    this.partition = partition;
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

  of(partition: string): PartitionSession {
    let session = this.#sessions.get(partition);
    if (!session) this.#sessions.set(partition, session = new PartitionSession(partition));
    return session;
  }

  get default(): PartitionSession {
    return this.of('');
  }
}
