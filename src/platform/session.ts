/**
 * What one identity's pages share: a storage partition with its cookies, permissions, certificates and downloads. Every
 * request of every session says "DNT: 1" and "Sec-GPC: 1"; the engine itself sees to that.
 */
import type { SitePermState } from '../shared/records.ts';
import type { FilterScript, GivenTo, GivenToFilter, LaidScript } from '../shared/page-scripts.ts';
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
  /** Seconds since the epoch; absent for a cookie that ends with the session. */
  expirationDate?: number;
  /** Sent only while the site is embedded in one certain other site. */
  partitioned?: true;
};
export type CookieToSet = { url: string } & Partial<Cookie> & Pick<Cookie, 'name' | 'value'>;

/** Works with and without a live page: the few cookies named in `mirrored` can always be read, others only while one lives. */
export interface Cookies
  extends Source<{ changed: [{ cookie: Cookie; removed: boolean; cause: 'explicit' | 'overwrite' | 'expired' }] }> {
  /** Quick with an address. A domain is looked for among all cookies, which takes a moment where there are thousands. */
  get(filter: { url?: string | readonly string[]; name?: string; domain?: string }): Promise<Cookie[]>;
  set(cookie: CookieToSet): Promise<void>;
  /** Every cookie of that name which the address is sent, whatever domain and path it was set for. */
  remove(url: string, name: string): Promise<void>;
  clear(fits: (cookie: Cookie) => boolean): Promise<void>;
  /** Takes out exactly these and puts those in, through a page that lives. What the engine does not take is left out. */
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
};

export type Certificate = {
  fingerprint: string;
  issuer: string;
  subject: string;
  validStart: number;
  validExpiry: number;
};
export type CertificateProblem = { contents: Contents; url: string; error: string; certificate: Certificate };

/** A server or a proxy wants a name and a password. */
export type ServerLoginRequest = {
  contents: Contents;
  origin: string;
  realm: string;
  proxy: boolean;
  /** The page itself is refused, not a frame in it: until the answer there is nothing to write in. */
  forPage: boolean;
  /** The last answer was wrong. */
  again: boolean;
  /** Aborted when the page has gone, or gone elsewhere: nobody waits for the answer any more. */
  signal: AbortSignal;
};
export type ServerLogin = { name: string; secret: string };

export type CaptureSource = { id: string; name: string; kind: 'screen' | 'window'; thumbnail?: string };
export type DisplayMediaRequest = { contents: Contents; origin: string; video: boolean; audio: boolean };
/** The requesting page itself, one screen or window, or nothing. */
export type DisplayMediaAnswer = 'this-tab' | { id: string; name: string } | null;

/** What ended a download that nobody cancelled: the connection, the disk, the folder it was for, or the engine. */
export type DownloadProblem = 'connection' | 'no-room' | 'folder' | 'engine';

export type DownloadItem = Source<{
  updated: [{ state: 'progressing' | 'interrupted' }];
  done: [{ state: 'completed' | 'cancelled' | 'interrupted' }];
}> & {
  readonly url: string;
  readonly suggestedName: string;
  /**
   * The type by the file's name at first, and by its content as well from the first "updated" on. So look again then: nothing has reached
   * its place yet.
   */
  readonly mimeType: string;
  readonly contents: Contents | null;
  readonly received: number;
  readonly total: number;
  readonly startedAt: number;
  /** Where the file is to lie when it is complete, and then where it lies: the next free name. A download without a place is refused. */
  savePath: string;
  /** The place of the file when its first folder takes nothing. */
  otherPath: string;
  /** Names that are taken, though nothing lies there yet. */
  isTaken?: ((path: string) => boolean) | undefined;
  readonly cancelled: boolean;
  /** Why the download was interrupted; known once it is done. */
  readonly problem: DownloadProblem | null;
  /** In a "begins" listener: nothing is ever written at the save path. */
  cancel(): void;
  /**
   * In a "begins" listener: waits for the user's word while the bytes come already, and asks all listeners anew once the file is wanted.
   * For what cannot be fetched a second time.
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
export type RequestVerdict = { cancel: true } | { redirect: string } | { headers: Record<string, string> } | undefined;
export type OwnFile = { path: string; size: number };
/** A file goes to the page bit by bit, also in the parts that a film is asked for in; the status is then the platform's. */
export type OwnAnswer = { status: number; headers: Record<string, string>; body: Uint8Array | string | OwnFile };

export type StorageKind = 'cache' | 'localStorage' | 'indexedDB' | 'serviceWorkers';

/**
 * A world for code that is not ours: whatever else runs in the page neither sees it nor is seen by it. Our script there goes first, and
 * then `code`, as it stands, in the same scope. What comes from there reaches only channels that are open to "apart".
 */
export type ApartWorld = { name: string; code?: string };

export interface Session {
  /** "" for the default identity, "persist:…" on disk, any other name in memory only. */
  readonly partition: string;
  readonly persistent: boolean;
  readonly cookies: Cookies;
  /** What its pages are told that the user likes; null: as the whole browser. */
  theme: 'light' | 'dark' | null;
  /** The live pages of this session, in the order they came. */
  contents(): Contents[];

  /** Each answers one kind of request; it may answer much later. Null goes back to the harmless default: refuse. */
  onPermissionRequest(answer: ((request: PermissionRequest) => Promise<boolean> | boolean) | null): void;
  /** What holds without a question. */
  onPermissionCheck(answer: ((permission: PermissionName, origin: string) => SitePermState) | null): void;
  onCertificateError(answer: ((problem: CertificateProblem) => Promise<boolean> | boolean) | null): void;
  /** Right answers hold until the engine ends. After null the server's own refusal is shown. */
  onServerLogin(answer: ((request: ServerLoginRequest) => Promise<ServerLogin | null>) | null): void;
  onDisplayMedia(answer: ((request: DisplayMediaRequest) => Promise<DisplayMediaAnswer>) | null): void;
  captureSources(options: { thumbnail?: { width: number; height: number } }): Promise<CaptureSource[]>;

  /** Listeners run in order; `first` puts one in front. An item cancelled by one is still shown to the later ones. */
  onDownload(listener: (item: DownloadItem) => void, options?: { first?: boolean }): Unlisten;

  /**
   * Lays a script of `src/guest/scripts` into every document and frame to come, before its first script. It talks to the main
   * process on channels of its choice, which the page can neither hear nor use. Each script costs every new tab time, so
   * name the addresses that it is for: "*" and "?" stand for any text and sign. `frames` is the same for frames within a page, where
   * that differs. In a world of ours it may come after a quick page's own scripts.
   */
  addScript<Name extends LaidScript>(
    name: Name,
    given: GivenTo<Name>,
    options: { world: 'page' | 'own' | ApartWorld; match?: string[] | RegExp; frames?: RegExp },
  ): Unlisten;

  /**
   * Judges all requests of the session's pages with a script of `src/guest/scripts`, which runs in the windows' own pages: a
   * request waits for that page, not for the main process. Without a filter nothing is held. What shared workers and service
   * workers fetch is not seen. `data` may be megabytes: the windows fetch it beside their other work, once for the same bytes. What
   * is refused or replaced is told as "filtered" of its page.
   */
  filterRequests<Name extends FilterScript>(name: Name, given: GivenToFilter<Name>, data?: Uint8Array): Unlisten;

  /** Holds matching requests until judged, so keep the patterns narrow: what matches none costs nothing. */
  onRequest(patterns: string[], judge: (request: RequestInfo) => RequestVerdict): Unlisten;
  /**
   * Answers every address below a prefix by ourselves, for example "quib-ext://name/"; null refuses. A page that may ask is held up a
   * little with each request, so `pages` can name those that do.
   */
  serve(
    prefix: string,
    answer: (request: {
      url: string;
      headers: Record<string, string>;
      contents: Contents | null;
      /** The document of the page itself, not of a frame in it. */
      mainFrame: boolean;
      /** The document that asks, or the one that a new document takes the place of. */
      frameUrl: string;
    }) => OwnAnswer | null | Promise<OwnAnswer | null>,
    options?: { pages?: RegExp },
  ): Unlisten;

  /**
   * Hands an event to the service worker that a site has for this address, also while none of its pages is open. Events begin in the
   * order of the calls, and `order` is asked for then; none waits for the end of another. Resolves when the worker is done with it;
   * with false where there is no such worker. `wished` hears it for a while longer.
   */
  wakeWorker(
    scope: string,
    order: () => Omit<WorkerOrder, 'way'>,
    wished: (wish: WorkerWish) => void,
  ): Promise<boolean>;

  /**
   * Everything of all sites, or what the options narrow it to. `kinds` names what goes of the given origins; "cache" empties
   * the cache of loaded files for all of them, since the engine cannot do less.
   */
  clearStorage(options?: {
    origins?: string[];
    cookies?: boolean;
    cache?: boolean;
    kinds?: StorageKind[];
  }): Promise<void>;
  /** For a partition that nobody will use again: everything in it goes, its files too. */
  forget(): Promise<void>;
}

export interface Sessions {
  /** `Session.filterRequests` for the pages of all sessions, those to come included. */
  filterRequests: Session['filterRequests'];
  /** `Session.addScript` for the same. A script of one session may miss the first document of a tab while windows of several are open. */
  addScript: Session['addScript'];
  /**
   * The engine keeps public sites from every server on this machine. This one's pages may reach them until the result is called: all of
   * them, so it is for the time in which one of ours works for it.
   */
  letReachThisMachine(origin: string): Unlisten;
  /** Scripts in this site's pages learn the names of speakers, and may play there, until the result is called. */
  letNameSpeakers(origin: string): Unlisten;
  /** One object per partition for the life of the process. */
  of(partition: string): Session;
  readonly default: Session;
}
