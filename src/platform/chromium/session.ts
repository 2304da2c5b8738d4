/*
 * Keeps one session object per storage partition and routes cookies, requests, permissions,
 * downloads, scripts and service workers of that partition through it. The registry creates a
 * session the first time its partition is asked for and hands each one the same shared parts. A
 * session has no engine connection of its own: commands travel over the first visited page that
 * has a target, and work that must run without such a page goes through a borrowed target. Pages
 * are therefore added to the session's set and leave it when they are disposed, and theme and
 * request changes are sent to the pages in that set. Removing a partition has a fixed order: clear
 * its storage, delete its files, then forget its cookies.
 */
import type { Doors } from '../../shared/host-wire.ts';
import type { FilterScript, GivenTo, GivenToFilter, LaidScript, PageScripts } from '../../shared/page-scripts.ts';
import type { Contents } from '../contents.ts';
import type { Unlisten } from '../events.ts';
import type * as api from '../session.ts';
import type { CertificateJudge } from './certificates.ts';
import type { Fields } from './connection.ts';
import type { Brands } from './brands.ts';
import type { CookieMirror } from './cookie-mirror.ts';
import { type CookieCommand, type CookieSource, PartitionCookies } from './cookies.ts';
import { SessionDownloads } from './downloads.ts';
import type { FileFields } from './file-fields.ts';
import { forgetKeptCookies, hasKeptCookies } from './kept-cookies.ts';
import { LaidScripts, type ScriptPlace } from './laid-scripts.ts';
import { SessionServerLogins } from './server-logins.ts';
import type { Page } from './page.ts';
import type { Target } from './page-link.ts';
import type { ScriptText } from './page-scripts.ts';
import { hasPartitionFiles, removePartitionFiles } from './partition-files.ts';
import { isOfPartition } from './partition-mark.ts';
import { SessionPermissions } from './permissions.ts';
import type { RequestFilters } from './request-filters.ts';
import { SessionRequests } from './requests.ts';
import { SHARE_SOURCES, type ShareJudge } from './screen-share.ts';
import { NotStarted, reachWorker, type SiteWorker } from './site-workers.ts';
import { clearPartition, clearsCookies } from './storage.ts';

/**
 * The arguments after a script's name, as a tuple, so that both `addScript` methods can pass them
 * on unchanged while the name still determines the type of `given`.
 */
type ScriptRest<Name extends LaidScript> = [given: GivenTo<Name>, options: ScriptPlace];

/** The engine's name for the default identity's partition; without a name, its storage would not be kept. */
export const DEFAULT_PARTITION = 'persist:default';

/**
 * What the registry passes to every session it creates. These objects are shared, so a session
 * must not treat any of them as its own.
 */
export type SessionParts = {
  /** Folder of the engine's profile. */
  profile?: string;
  mirror: CookieMirror;
  watched: CookieSource['watched'];
  theme: () => 'light' | 'dark';
  scriptText: ScriptText;
  doors: Doors;
  brands: Pick<Brands, 'command'>;
  fileFields: Pick<FileFields, 'commandFor'>;
  filters: RequestFilters;
  /** The scripts injected into the pages of all sessions. */
  scripts: LaidScripts;
  letReachThisMachine: api.Sessions['letReachThisMachine'];
  letNameSpeakers: api.Sessions['letNameSpeakers'];
  canBorrow(): boolean;
  /**
   * Runs the work with a command and a target for a session that has no usable page of its own.
   * The result of the work is the result of the call.
   */
  borrow<T>(session: PartitionSession, work: (command: CookieCommand, target: Target) => Promise<T>): Promise<T>;
};

export class PartitionSession implements api.Session {
  readonly partition: string;
  readonly pages = new Set<Page>();
  readonly cookies: PartitionCookies;
  /**
   * Runs when the request rules want their pages updated. Each page gets a command made for its
   * own current and wanted address, so the command cannot be computed once and shared.
   */
  readonly requests = new SessionRequests(() => {
    for (const page of this.pages) {
      const { method, params } = this.requests.release(page.url, page.wanted); // the page may still be on its way there
      if (isVisited(page)) page.sendToFrames(method, params);
    }
  });
  /** Service workers that we communicate with, by scope. */
  readonly #workers = new Map<string, Promise<SiteWorker | null>>();
  readonly permissions = new SessionPermissions();
  shareJudge: ShareJudge | null = null;
  /**
   * Until a handler is registered, there is nothing stored for any tab.
   */
  storedFor: Parameters<api.Session['onTabBack']>[0] = () => [];
  readonly downloads = new SessionDownloads();
  readonly serverLogins = new SessionServerLogins();
  certificateJudge: CertificateJudge | null = null;
  readonly #borrow: <T>(work: (command: CookieCommand, target: Target) => Promise<T>) => Promise<T>;
  readonly #service: string;
  readonly #theme: SessionParts['theme'];
  #ownTheme: api.Session['theme'] = null;
  readonly #scriptText: ScriptText;
  readonly #brands: SessionParts['brands'];
  readonly #fileFields: SessionParts['fileFields'];
  readonly #filters: SessionParts['filters'];
  readonly scripts: LaidScripts;
  readonly #profile: string | undefined;
  /** Whether the partition had a page in this run: the engine writes its files a while later. */
  #hadPages = false;

  constructor(
    partition: string,
    {
      profile,
      mirror,
      watched,
      theme,
      scriptText,
      doors,
      brands,
      fileFields,
      filters,
      canBorrow,
      borrow,
    }: SessionParts,
  ) {
    this.#profile = profile;
    this.#theme = theme;
    this.#scriptText = scriptText;
    this.#brands = brands;
    this.#fileFields = fileFields;
    this.scripts = new LaidScripts(scriptText, doors);
    this.#filters = filters;
    this.partition = partition;
    // Only the host name of the watched address is kept. `add` compares page addresses with it to
    // decide when the cookies deserve a look.
    this.#service = new URL(watched.url).hostname;
    this.cookies = new PartitionCookies({
      partition,
      mirror,
      watched,
      // A function instead of a value, because the page that carries the commands can close at any
      // time and another may take its place.
      live: () => this.#command(),
      // A getter, so that the question is asked anew at each access; a plain property would freeze
      // the answer from the moment the session was created.
      get canBorrow() {
        return canBorrow();
      },
      // An in-memory partition never counts as stored. A persistent one does if it had a page in
      // this run, if there is no profile folder to look into, or if its files are found there.
      hasStorage: () =>
        this.persistent && (this.#hadPages || !profile || hasPartitionFiles(profile, this.enginePartition)),
      hasKept: () => this.persistent && !!profile && hasKeptCookies(profile, this.enginePartition),
      forgetKept: (fits) => profile && forgetKeptCookies(profile, this.enginePartition, fits),
      findUnread: (command) => isOfPartition(command, this.enginePartition, this.cookies),
      borrow: (work) => borrow(this, work),
    });
    this.#borrow = (work) => borrow(this, work);
  }

  /** The commands sent to a new page of this session before it requests its first address. */
  preparations(): { method: string; params: Fields }[] {
    const log = { method: 'Log.enable', params: {} }; // see local-network.ts
    // The pending cookie commands come first, and all of this precedes the page's first request.
    return [...this.cookies.takePending(), ...this.framePreparations(), log];
  }

  /** The commands that each cross-site frame of a page needs as well. */
  framePreparations(address = ''): { method: string; params: Fields }[] {
    // Looked up by the session's own name, which is empty for the default identity, not by the
    // engine's name for the partition.
    const fields = this.#fileFields.commandFor(this.partition);
    const wanted = [this.#appearance(), this.#brands.command, this.requests.command(address), fields];
    // Parts with nothing to set up give null and are dropped here, so callers can send whatever
    // the list holds.
    return wanted.filter((command) => command !== null);
  }

  /** Pages see the theme that the user chose for the browser, not the desktop's. */
  #appearance(): { method: string; params: Fields } {
    return {
      method: 'Emulation.setEmulatedMedia',
      params: { features: [{ name: 'prefers-color-scheme', value: this.#ownTheme ?? this.#theme() }] },
    };
  }

  /**
   * Null means that the session follows the browser's theme. Setting a value, or null again,
   * reaches the open pages at once.
   */
  get theme(): api.Session['theme'] {
    return this.#ownTheme;
  }
  set theme(theme) {
    this.#ownTheme = theme;
    this.themeChanged();
  }

  /**
   * Called by the setter above and by the registry when the browser's theme changes. A session
   * with its own theme then just sends the same value again.
   */
  themeChanged(): void {
    const { method, params } = this.#appearance();
    for (const page of this.pages) if (isVisited(page)) page.sendToFrames(method, params);
  }

  /** Adds a live page to the session. */
  add(page: Page): void {
    this.pages.add(page);
    // Tied to the page's disposal, so `#target` does not pick a page that has been disposed.
    page.disposables.defer(() => this.pages.delete(page));
    // The chrome's own pages stay in the set but go no further: they do not mark the partition as
    // used and do not trigger cookie work.
    if (!isVisited(page)) return;
    this.#hadPages = true;
    const look = () => void this.cookies.look();
    // Only a main frame that arrives at the watched service matters here; embedded frames from it
    // are ignored.
    page.on('committed', ({ url, mainFrame }) => {
      if (mainFrame && isWithin(url, this.#service)) look();
    });
    // Any finished page may have changed cookies, so saving is requested for every address, while
    // the look is limited to the watched service.
    page.on('finished-load', () => {
      this.cookies.saveSoon();
      if (isWithin(page.url, this.#service)) look();
    });
  }

  /**
   * Takes the first suitable page in the order in which pages were added. Null means that the
   * caller must borrow or do without.
   */
  #target(): Target | null {
    for (const page of this.pages) if (page.target && isVisited(page)) return page.target;
    return null;
  }

  /**
   * The returned function stays bound to the page found now. Ask again for later work instead of
   * keeping it.
   */
  #command(): CookieCommand | null {
    const target = this.#target();
    return target && ((method, params) => target.connection.send(method, params, target.sessionId));
  }

  get persistent(): boolean {
    return this.partition === '' || this.partition.startsWith('persist:');
  }

  /**
   * The name to use with the engine and its files: '' becomes 'persist:default', while
   * 'persist:work' stays as it is.
   */
  get enginePartition(): string {
    return this.partition || DEFAULT_PARTITION;
  }

  /**
   * A copy, so that callers can close pages while they go through the list.
   */
  contents(): Contents[] {
    return [...this.pages];
  }

  onPermissionRequest(answer: Parameters<api.Session['onPermissionRequest']>[0]): void {
    this.permissions.answer = answer;
  }
  onPermissionCheck(check: Parameters<api.Session['onPermissionCheck']>[0]): void {
    this.permissions.check = check;
  }

  onCertificateError(judge: Parameters<api.Session['onCertificateError']>[0]): void {
    this.certificateJudge = judge;
  }

  onServerLogin(judge: Parameters<api.Session['onServerLogin']>[0]): void {
    this.serverLogins.judge = judge;
  }
  onTabBack(stored: Parameters<api.Session['onTabBack']>[0]): void {
    this.storedFor = stored;
  }
  onDisplayMedia(judge: Parameters<api.Session['onDisplayMedia']>[0]): void {
    this.shareJudge = judge;
  }
  async captureSources(): Promise<api.CaptureSource[]> {
    return SHARE_SOURCES;
  }
  onDownload(...rule: Parameters<api.Session['onDownload']>): Unlisten {
    return this.downloads.listen(...rule);
  }
  addScript<Name extends LaidScript>(name: Name, ...more: ScriptRest<Name>): Unlisten {
    return this.scripts.add(name, ...more);
  }
  filterRequests<Name extends FilterScript>(name: Name, given: GivenToFilter<Name>, data?: Uint8Array): Unlisten {
    return filterWith(this.#filters, this.#scriptText, this.enginePartition, name, given, data);
  }
  onRequest(...rule: Parameters<api.Session['onRequest']>): Unlisten {
    return this.requests.judge(...rule);
  }
  serve(...rule: Parameters<api.Session['serve']>): Unlisten {
    return this.requests.serve(...rule);
  }

  /**
   * Resolves to false if there is no worker at the scope. In that case `order` is not even called,
   * since the optional call skips its arguments.
   */
  async wakeWorker(...[scope, order, wished]: Parameters<api.Session['wakeWorker']>): Promise<boolean> {
    const worker = await this.#workerOf(scope);
    await worker?.tell(order(), (whole) => this.#scriptText('site-worker', whole), wished);
    return worker !== null;
  }

  /** The worker at this scope. Concurrent callers share one connection attempt. */
  #workerOf(scope: string): Promise<SiteWorker | null> {
    const known = this.#workers.get(scope);
    if (known) return known;
    // Chooses the target on each attempt, so a retry does not depend on the page used the first
    // time.
    const start = () => {
      const live = this.#target();
      return live ? reachWorker(live, scope) : this.#borrow((_, target) => reachWorker(target, scope));
    };
    // A worker that had not started gets exactly one more attempt. A second failure, or any other
    // error, reaches the caller.
    const reached = start().catch((error) => {
      if (error instanceof NotStarted) return start();
      throw error;
    });
    // Stored before the attempt settles; this is what lets concurrent callers share it.
    this.#workers.set(scope, reached);
    // Removes the entry only while it still holds this very promise, so a later attempt at the
    // same scope is not lost.
    const forget = () => {
      if (this.#workers.get(scope) === reached) this.#workers.delete(scope);
    };
    // A worker stays known until it is gone. A null result or a failure is forgotten at once, so
    // the next call tries afresh.
    reached.then((worker) => (worker ? worker.gone.then(forget) : forget()), forget);
    return reached;
  }

  async clearStorage(options: Parameters<api.Session['clearStorage']>[0] = {}): Promise<void> {
    const clear = async (command: CookieCommand) => {
      if (clearsCookies(options)) this.cookies.forgetKept(); // first, or they would come back after a crash in between
      await clearPartition(command, options);
      await this.cookies.lookThrough(command);
    };
    const live = this.#command();
    if (live) await clear(live);
    else if (this.persistent) await this.#borrow(clear); // an in-memory session ended with its last page
  }
  async forget(): Promise<void> {
    await this.clearStorage();
    // The default identity has an empty name and is skipped here: its storage is cleared, but its
    // files stay.
    if (this.#profile && this.partition && this.persistent) await removePartitionFiles(this.#profile, this.partition);
    this.cookies.forget(); // last, because listeners for the cleared cookies have checked for others
  }
}

export class PartitionSessions implements api.Sessions {
  readonly #sessions = new Map<string, PartitionSession>();
  readonly #parts: SessionParts;

  constructor(parts: SessionParts) {
    this.#parts = parts;
  }

  /**
   * Returns the same object for the same name every time. Sessions are not removed from the map,
   * so handlers registered on one remain in force after its last page has closed.
   */
  of(partition: string): PartitionSession {
    let session = this.#sessions.get(partition);
    if (!session) this.#sessions.set(partition, (session = new PartitionSession(partition, this.#parts)));
    return session;
  }

  /**
   * Null in place of a partition name marks a filter that is not bound to one session.
   */
  filterRequests<Name extends FilterScript>(name: Name, given: GivenToFilter<Name>, data?: Uint8Array): Unlisten {
    return filterWith(this.#parts.filters, this.#parts.scriptText, null, name, given, data);
  }

  addScript<Name extends LaidScript>(name: Name, ...more: ScriptRest<Name>): Unlisten {
    return this.#parts.scripts.add(name, ...more);
  }

  letReachThisMachine(origin: string): Unlisten {
    return this.#parts.letReachThisMachine(origin);
  }

  letNameSpeakers(origin: string): Unlisten {
    return this.#parts.letNameSpeakers(origin);
  }

  themeChanged(): void {
    for (const session of this.#sessions.values()) session.themeChanged();
  }

  /**
   * In-memory sessions are passed over.
   */
  engineDied(): void {
    for (const { cookies, persistent } of this.#sessions.values()) if (persistent) cookies.engineDied();
  }

  get default(): PartitionSession {
    return this.of('');
  }
}

/**
 * Shared by the session and the registry. The script text is made only when the filters supply
 * `order`, which becomes the script's first argument, ahead of the given ones; the cast is needed
 * because the compiler cannot match that tuple to the name.
 */
const filterWith = <Name extends FilterScript>(
  filters: RequestFilters,
  scriptText: ScriptText,
  partition: string | null,
  name: Name,
  given: GivenToFilter<Name>,
  data?: Uint8Array,
): Unlisten =>
  filters.add(
    partition,
    (order) => scriptText(name, ...([order, ...given] as unknown as Parameters<PageScripts[Name]>)),
    data,
  );

/** Whether the page runs in the partition itself; the chrome's own pages belong to the session in name only. */
const isVisited = ({ kind }: Page): boolean => kind !== 'chrome' && kind !== 'small';

function isWithin(address: string, host: string): boolean {
  const name = URL.parse(address)?.hostname ?? '';
  return name === host || name.endsWith(`.${host}`);
}
