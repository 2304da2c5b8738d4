/**
 * What one identity's pages share: a storage partition with its cookies, permissions, certificates and downloads. Every
 * request of every session says "DNT: 1" and "Sec-GPC: 1"; the engine itself sees to that.
 */
import type { ServerLogin, WantedLogin } from '../shared/guest-wire.ts';
import type { SitePermState } from '../shared/records.ts';
import type { FilterScript, GivenTo, GivenToFilter, LaidScript } from '../shared/page-scripts.ts';
import type { StoredSite } from '../shared/tab-storage.ts';
import type { WorkerOrder, WorkerWish } from '../shared/site-worker.ts';
import type { Contents } from './contents.ts';
import type { Source, Unlisten } from './events.ts';

export type Cookie = {
  name: string;
  value: string;
  domain: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  sameSite: 'no_restriction' | 'lax' | 'strict' | 'unspecified';
  /** Seconds since the epoch; absent for a session cookie. */
  expirationDate?: number;
  /** Sent only while the site is embedded in one particular other site. */
  partitioned?: true;
};
export type CookieToSet = { url: string } & Partial<Cookie> & Pick<Cookie, 'name' | 'value'>;

/** Works with and without a live page: the few cookies named in `mirrored` can always be read, others only while a page is live. */
export interface Cookies
  extends Source<{
    changed: [{ cookie: Cookie; removed: boolean; cause: 'explicit' | 'overwrite' | 'expired' }];
    /** The service's cookies as the last run left them, at the first look. Not emitted if the engine can't read them. */
    known: [Cookie[]];
    unread: [];
  }> {
  /** The engine can't read the cookies of earlier runs, because the keyring stayed locked. They are back at the next start. */
  readonly unread: boolean;
  /** Fast with a URL. A domain is searched for among all cookies, which takes a moment if there are thousands. */
  get(filter: { url?: string | readonly string[]; name?: string; domain?: string }): Promise<Cookie[]>;
  set(cookie: CookieToSet): Promise<void>;
  /** Removes every cookie with this name that would be sent to the address, whatever its domain and path. */
  remove(url: string, name: string): Promise<void>;
  clear(fits: (cookie: Cookie) => boolean): Promise<void>;
  /** Resolves once the changes that pages have made so far were reported. */
  look(): Promise<void>;
  /** Removes exactly these cookies and sets those, through a live page. Cookies that the engine rejects are skipped. */
  exchange(gone: readonly Cookie[], next: readonly CookieToSet[]): Promise<void>;
}

export type PermissionName =
  | 'media'
  | 'mediaKeySystem'
  | 'geolocation'
  | 'notifications'
  | 'midi'
  | 'midiSysex'
  | 'pointerLock'
  | 'fullscreen'
  | 'display-capture'
  | 'local-network'
  | 'clipboard-read'
  | 'clipboard-sanitized-write';
export type PermissionRequest = {
  contents: Contents;
  permission: PermissionName;
  requestingUrl: string;
  mainFrame: boolean;
  mediaTypes: ('audio' | 'video')[];
  /** Aborts when the requesting document is gone. */
  gone: AbortSignal;
};

export type Certificate = {
  fingerprint: string;
  issuer: string;
  subject: string;
  validStart: number;
  validExpiry: number;
};
export type CertificateProblem = { contents: Contents; url: string; error: string; certificate: Certificate };

/** A server or proxy requires a name and password. `forPage`: until the answer, there is nothing in the page to write in. */
export type ServerLoginRequest = WantedLogin & {
  contents: Contents;
  /** The last answer was wrong. */
  again: boolean;
  /** Aborts when the page closes or navigates, since the answer is then no longer needed. */
  signal: AbortSignal;
};
export type { ServerLogin };

export type CaptureSource = { id: string; name: string; kind: 'screen' | 'window'; thumbnail?: string };
export type DisplayMediaRequest = {
  contents: Contents;
  origin: string;
  video: boolean;
  audio: boolean;
  /** Aborts when the requesting document is gone. */
  gone: AbortSignal;
};
/** The requesting page itself, one screen or window, or nothing. */
export type DisplayMediaAnswer = 'this-tab' | { id: string; name: string } | null;

/** Why a download ended that nobody canceled: the connection, the server's refusal, the disk, its folder, or the engine. */
export type DownloadProblem = 'connection' | 'server' | 'no-room' | 'folder' | 'engine';

export type DownloadItem = Source<{
  updated: [{ state: 'progressing' | 'interrupted' }];
  done: [{ state: 'completed' | 'cancelled' | 'interrupted' }];
}> & {
  readonly url: string;
  readonly suggestedName: string;
  /**
   * Based on the file's name at first, and from the first "updated" event on also on its content. Check again then: the file has not
   * reached its destination yet.
   */
  readonly mimeType: string;
  readonly contents: Contents | null;
  readonly received: number;
  readonly total: number;
  readonly startedAt: number;
  /**
   * Where the file should be saved; once complete, where it actually is, under the next free name. A download without a path is refused.
   */
  savePath: string;
  /** Used if the first folder does not accept the file. */
  otherPath: string;
  /** Names that are reserved although no such file exists yet. */
  isTaken?: ((path: string) => boolean) | undefined;
  readonly cancelled: boolean;
  /** Why the download was interrupted: for good if it is done, otherwise until it can continue. */
  readonly problem: DownloadProblem | null;
  /** If called in a "begins" listener, nothing is ever written to the save path. */
  cancel(): void;
  /**
   * In a "begins" listener: waits for the user's decision while the bytes already arrive, and calls all listeners again once the file is
   * wanted. For content that can't be fetched a second time.
   */
  hold(wanted: Promise<boolean>): void;
};

export type RequestInfo = {
  url: string;
  method: string;
  type: string;
  headers: Record<string, string>;
  contents: Contents | null;
  frameUrl: string;
  mainFrame: boolean;
};
/** If a page's own document is canceled, the page stays where it is. */
export type RequestVerdict = { cancel: true } | { redirect: string } | { headers: Record<string, string> } | undefined;
export type OwnFile = { path: string; size: number };
/**
 * A file is streamed to the page, also in ranges if a video is requested that way; the platform then sets the status. With `site`, a local
 * file has an origin of its own by that name.
 */
export type OwnAnswer = {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string | OwnFile;
  site?: string;
};

export type StorageKind = 'cache' | 'localStorage' | 'indexedDB' | 'serviceWorkers';

/**
 * A separate world for code that is not ours: it is isolated from everything else that runs in the page. Our script runs there first,
 * followed by `code`, unmodified, in the same scope. Its messages only reach channels that are open to "apart".
 */
export type ApartWorld = { name: string; code?: string };

export interface Session {
  /** "" for the default identity, "persist:…" for storage on disk, any other name for memory only. */
  readonly partition: string;
  readonly persistent: boolean;
  readonly cookies: Cookies;
  /** The color scheme that its pages see; null: the same as the whole browser. */
  theme: 'light' | 'dark' | null;
  /** The live pages of this session, in the order they were opened. */
  contents(): Contents[];

  /** Each handler answers one kind of request, possibly much later. Null restores the safe default: refuse. */
  onPermissionRequest(answer: ((request: PermissionRequest) => Promise<boolean> | boolean) | null): void;
  /** What applies without asking. */
  onPermissionCheck(answer: ((permission: PermissionName, origin: string) => SitePermState) | null): void;
  onCertificateError(answer: ((problem: CertificateProblem) => Promise<boolean> | boolean) | null): void;
  /** Correct answers are remembered until the engine ends. After null, the server's own refusal is shown. */
  onServerLogin(answer: ((request: ServerLoginRequest) => Promise<ServerLogin | null>) | null): void;
  /** What the next page of a tab finds in `sessionStorage`. */
  onTabBack(stored: (tabId: string) => StoredSite[]): void;
  onDisplayMedia(answer: ((request: DisplayMediaRequest) => Promise<DisplayMediaAnswer>) | null): void;
  captureSources(options: { thumbnail?: { width: number; height: number } }): Promise<CaptureSource[]>;

  /** Listeners run in order; `first` adds one at the front. An item canceled by one is still passed to the later ones. */
  onDownload(listener: (item: DownloadItem) => void, options?: { first?: boolean }): Unlisten;

  /**
   * Injects a script of `src/guest/scripts` into every future document and frame, before its first script. It talks to the main process on
   * channels of its choice, which the page can neither read nor use. Each script slows down every new tab, so name the addresses it is for:
   * "*" stands for any text and "?" for any character. `frames` does the same for frames within a page, if they differ. In one of our
   * worlds, it may run after a fast page's own scripts.
   */
  addScript<Name extends LaidScript>(
    name: Name,
    given: GivenTo<Name>,
    options: { world: 'page' | 'own' | ApartWorld; match?: string[] | RegExp; frames?: RegExp },
  ): Unlisten;

  /**
   * Filters all requests of the session's pages with a script of `src/guest/scripts` that runs in the windows' own pages, so requests wait
   * for those pages, not for the main process. Without a filter, no request is paused. Requests by shared workers and service workers are
   * not included. `data` may be megabytes: the windows fetch it in the background, and only once for the same bytes. Refused or replaced
   * requests are reported by their page's "filtered" event.
   */
  filterRequests<Name extends FilterScript>(name: Name, given: GivenToFilter<Name>, data?: Uint8Array): Unlisten;

  /**
   * Pauses matching requests until a decision is made, so keep the patterns narrow: requests that match none cost nothing. With `documents`,
   * only requests for pages and frames match.
   */
  onRequest(
    patterns: string[],
    judge: (request: RequestInfo) => RequestVerdict,
    options?: { documents?: boolean },
  ): Unlisten;
  /**
   * Serves every address below a prefix ourselves, for example "quib-ext://name/"; null refuses. Every request of an affected page is
   * slowed down a little, so `pages` can limit which pages that is.
   */
  serve(
    prefix: string,
    answer: (request: {
      url: string;
      headers: Record<string, string>;
      contents: Contents | null;
      /** The document of the page itself, not of a frame in it. */
      mainFrame: boolean;
      /** The document that sends the request, or the one that a new document replaces. */
      frameUrl: string;
    }) => OwnAnswer | null | Promise<OwnAnswer | null>,
    options?: { pages?: RegExp },
  ): Unlisten;

  /**
   * Sends an event to the site's service worker for this address, even if none of its pages is open. Events start in the order of the
   * calls, which is when `order` is called; none waits for another to finish. Resolves when the worker has handled it, or to false if there
   * is no such worker. `wished` is called for a while after that, too.
   */
  wakeWorker(
    scope: string,
    order: () => Omit<WorkerOrder, 'way'>,
    wished: (wish: WorkerWish) => void,
  ): Promise<boolean>;

  /**
   * Clears everything for all sites, or what the options select. `kinds` selects what to delete for the given origins; "cache" empties the
   * cache of loaded files for all sites, since the engine can't do less.
   */
  clearStorage(options?: {
    origins?: string[];
    cookies?: boolean;
    cache?: boolean;
    kinds?: StorageKind[];
  }): Promise<void>;
  /** For a partition that will not be used again: deletes everything in it, including its files. */
  forget(): Promise<void>;
}

export interface Sessions {
  /** `Session.filterRequests` for the pages of all sessions, including future ones. */
  filterRequests: Session['filterRequests'];
  /** `Session.addScript` for all sessions. One session's script may miss a tab's first document while windows of several are open. */
  addScript: Session['addScript'];
  /**
   * The engine blocks public sites from all servers on this machine. This site's pages may reach them until the returned function is
   * called: all of them, so only allow it while one of our servers is working for the site.
   */
  letReachThisMachine(origin: string): Unlisten;
  /** Lets scripts in this site's pages see the names of speakers and play on them, until the returned function is called. */
  letNameSpeakers(origin: string): Unlisten;
  /** Always the same object for a partition. */
  of(partition: string): Session;
  readonly default: Session;
}
