/**
 * Questions that a page raises and the user answers in the window that holds the page: site permissions, screen sharing and
 * certificates that failed. One question of a kind is shown at a time in a window; none outlives its page or its window.
 */
import { join } from 'node:path';
import type {
  CaptureSource,
  CertificateProblem,
  Contents,
  DisplayMediaAnswer,
  DisplayMediaRequest,
  PermissionRequest,
  Session,
  Window,
} from '../../platform/index.ts';
import type { BridgeEventChannel } from '../../shared/bridge/bridge-port-protocol.ts';
import type { SitePermState } from '../../shared/records.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { ulog } from '../base/ulog.ts';
import type { Shell, ShellPart, ShellWindowContext } from '../shell/context.ts';
import { askForLogin } from './server-logins.ts';
import { normalizePerm } from './site-permissions.ts';

type Asked<Answer> = {
  id: number;
  owner: ShellWindowContext;
  guest: Contents;
  message: Record<string, unknown>;
  answer: Promise<Answer>;
  settle(answer: Answer): void;
};
type Shown = Pick<Asked<unknown>, 'id' | 'owner' | 'message'>;
type MediaSource = Omit<CaptureSource, 'kind'> & { kind: CaptureSource['kind'] | 'tab' };

const SENSITIVE_PERMS = [
  'media',
  'geolocation',
  'notifications',
  'midi',
  'midiSysex',
  'pointerLock',
  'display-capture',
];
const THIS_TAB: MediaSource = { id: 'this-tab', name: 'This tab', kind: 'tab' };

/** The questions of one kind. Each waits until those before it in its window are answered. */
class Questions<Answer> {
  readonly #asked = new Map<number, Asked<Answer>>();
  readonly #refusal: Answer;
  readonly #show: (question: Shown) => void;
  readonly #hide: (question: Shown) => void;
  #lastId = 0;

  constructor(refusal: Answer, show: (question: Shown) => void, hide: (question: Shown) => void) {
    this.#refusal = refusal;
    this.#show = show;
    this.#hide = hide;
  }

  ask(
    owner: ShellWindowContext,
    guest: Contents,
    message: Record<string, unknown>,
    { until = 'navigation-start' }: { until?: 'navigation-start' | 'committed' } = {},
  ): Asked<Answer> {
    const { promise, resolve } = Promise.withResolvers<Answer>();
    const watched = new DisposableStack();
    const question: Asked<Answer> = {
      id: ++this.#lastId,
      owner,
      guest,
      message,
      answer: promise,
      settle: (answer) => {
        if (!this.#asked.delete(question.id)) return;
        watched.dispose();
        resolve(answer);
        const next = this.#first(owner);
        if (next) this.#show(next);
      },
    };
    const end = () => {
      const shown = this.#first(owner) === question;
      if (shown && !owner.win.destroyed) this.#hide(question);
      question.settle(this.#refusal);
    };
    watched.defer(guest.on('destroyed', end));
    watched.defer(
      guest.on(until, ({ mainFrame, sameDocument }) => {
        if (mainFrame && !sameDocument) end();
      }),
    );
    watched.defer(owner.win.on('closed', end));
    this.#asked.set(question.id, question);
    if (this.#first(owner) === question) this.#show(question);
    return question;
  }

  get(id: unknown): Asked<Answer> | null {
    return this.#asked.get(id as number) ?? null;
  }

  /** The same questions again, for a chrome page that was reloaded. */
  showAgain(owner: ShellWindowContext): void {
    const first = this.#first(owner);
    if (first) this.#show(first);
  }

  refuse(test: (question: Asked<Answer>) => boolean): void {
    for (const question of [...this.#asked.values()].filter(test)) question.settle(this.#refusal);
  }

  #first(owner: ShellWindowContext): Asked<Answer> | null {
    return [...this.#asked.values()].find((question) => question.owner === owner) ?? null;
  }
}

export class Prompts {
  readonly #shell: Shell;
  readonly #sessions = new WeakSet<Session>();
  readonly #trusted: TrustedCertificates;
  readonly #permissions: Questions<boolean>;
  readonly #certificates: Questions<boolean>;
  readonly #screens: Questions<DisplayMediaAnswer>;
  readonly #sources = new WeakMap<object, MediaSource[]>();

  readonly part: ShellPart = {
    name: 'prompts',
    windowOpened: (context) => this.#attach(context),
    releaseProfile: ({ session, root }) => {
      const scope = join(root, 'site-permissions.json');
      this.#permissions.refuse(({ owner }) => owner.permissionScope === scope);
      session.onPermissionRequest(null);
      session.onPermissionCheck(null);
      this.#sessions.delete(session);
      this.#shell.sitePermissions.release(scope);
    },
  };

  constructor(shell: Shell) {
    this.#shell = shell;
    this.#trusted = new TrustedCertificates(join(shell.userData, 'trusted-certificates.json'));
    const show =
      (channel: BridgeEventChannel) =>
      ({ id, owner, message }: Shown) =>
        owner.send(channel, { id, ...message });
    const hide =
      (ui: Record<string, null>) =>
      ({ owner }: Shown) =>
        owner.send('vantle:state', { ui });
    this.#permissions = new Questions(false, show('vantle:permission-request'), hide({ permission: null }));
    this.#certificates = new Questions(false, show('vantle:cert-request'), hide({ certPrompt: null }));
    this.#screens = new Questions<DisplayMediaAnswer>(null, show('vantle:display-media-request'), ({ id, owner }) =>
      owner.send('vantle:display-media-dismiss', { id }),
    );
  }

  /** Also for requests that do not come from the engine, such as a page's wish to send notices. */
  async askPermission(
    owner: ShellWindowContext,
    guest: Contents,
    permission: string,
    requestingUrl: string,
  ): Promise<boolean> {
    const decision = this.permissionState(owner, permission, requestingUrl);
    if (decision !== 'ask') return decision === 'allow';
    return this.#permissions.ask(owner, guest, { permission, origin: requestingUrl }).answer;
  }

  /** What holds without a question. */
  permissionState(owner: ShellWindowContext, permission: string, requestingUrl: string): SitePermState {
    return this.#decide(owner, permission, originOf(requestingUrl), permission === 'display-capture');
  }

  answerPermission(context: ShellWindowContext, id: unknown, allow: boolean): boolean {
    const question = this.#permissions.get(id);
    if (question?.owner !== context) return false;
    const kind = normalizePerm(question.message.permission);
    const origin = originOf(String(question.message.origin));
    if (kind && !context.isPrivate)
      this.#shell.sitePermissions.set(origin, kind, allow ? 'allow' : 'block', context.permissionScope);
    question.settle(allow);
    return true;
  }

  answerCertificate(context: ShellWindowContext, id: unknown, trust: boolean, remember: boolean): boolean {
    const question = this.#certificates.get(id);
    if (!question) return false;
    if (question.owner !== context) {
      ulog(
        'chrome',
        'refused cert-respond for a prompt raised in another window',
        { event: 'vantle-cert-respond-not-owned' },
        'warn',
      );
      return false;
    }
    const { host, fingerprint } = question.message as { host: string; fingerprint: string };
    if (trust && remember) this.#trusted.add(context.contentSession, host, fingerprint);
    question.settle(trust);
    return true;
  }

  async answerScreen(
    context: ShellWindowContext,
    id: unknown,
    sourceId: unknown,
  ): Promise<{ ok: boolean; cancelled?: true }> {
    const question = this.#screens.get(id);
    if (question?.owner !== context) return { ok: false };
    const settle = (answer: DisplayMediaAnswer) => {
      question.settle(answer);
      return { ok: answer !== null };
    };
    if (!sourceId) return { ...settle(null), ok: true, cancelled: true };
    const offered = (this.#sources.get(question) ?? [THIS_TAB]).find((source) => source.id === sourceId);
    if (!offered) return settle(null);
    if (offered.kind === 'tab')
      return settle(question.guest.window === context.win && !question.guest.destroyed ? 'this-tab' : null);
    const live = await context.contentSession.captureSources({}).catch(() => []);
    const source = live.find((one) => one.id === offered.id && one.kind === offered.kind);
    if (context.win.destroyed || this.#screens.get(id) !== question) return { ok: false };
    return settle(source ? { id: source.id, name: source.name } : null);
  }

  /** The reloaded chrome page has forgotten what it was asked. */
  showAgain(context: ShellWindowContext): void {
    for (const kind of [this.#permissions, this.#certificates, this.#screens]) kind.showAgain(context);
  }

  #attach({ contentSession: session }: ShellWindowContext): void {
    if (this.#sessions.has(session)) return;
    this.#sessions.add(session);
    session.onPermissionRequest((request) => this.#requested(session, request));
    session.onPermissionCheck((permission, origin) => this.#allowed(session, permission, origin));
    session.onDisplayMedia((request) => this.#shareScreen(session, request));
    session.onCertificateError((problem) => this.#certificateFailed(session, problem));
    session.onLogin((request) => askForLogin(this.#shell.platform.dialogs, request));
  }

  /** The window that answers for a page, if it belongs to the identity that this session is for. */
  #ownerOf(page: Contents, session: Session): ShellWindowContext | null {
    const context = page.window && !page.destroyed ? this.#shell.contextOf(page.window as Window) : null;
    return context?.contentSession === session ? context : null;
  }

  #requested(
    session: Session,
    { contents, permission, requestingUrl, mediaTypes }: PermissionRequest,
  ): boolean | Promise<boolean> {
    const owner = this.#ownerOf(contents, session);
    if (!owner) return false;
    if (contents === owner.win.contents) return true;
    const screen = permission === 'display-capture' || (permission === 'media' && mediaTypes.length === 0);
    return this.askPermission(owner, contents, screen ? 'display-capture' : permission, requestingUrl);
  }

  #allowed(session: Session, permission: string, origin: string): boolean {
    const owner = this.#shell.windows
      .all()
      .map((window) => this.#shell.contextOf(window))
      .find((context) => context?.contentSession === session);
    return !!owner && this.#decide(owner, permission, origin, permission === 'display-capture') === 'allow';
  }

  #decide(
    { isPrivate, permissionScope }: ShellWindowContext,
    permission: string,
    origin: string,
    screen: boolean,
  ): SitePermState {
    const kind = normalizePerm(permission);
    if (isPrivate && kind === 'notifications') return 'block';
    const stored = kind && origin ? this.#shell.sitePermissions.get(origin, kind, permissionScope) : 'ask';
    if (stored !== 'ask') return stored;
    return screen || !SENSITIVE_PERMS.includes(permission) ? 'allow' : 'ask'; // the screen picker asks by itself
  }

  async #shareScreen(session: Session, { contents, origin, video }: DisplayMediaRequest): Promise<DisplayMediaAnswer> {
    const owner = this.#ownerOf(contents, session);
    if (!owner || !video || contents === owner.win.contents) return null;
    this.#screens.refuse((question) => {
      if (question.owner !== owner) return false;
      owner.send('vantle:display-media-dismiss', { id: question.id });
      return true;
    });
    const message = { origin, sources: [THIS_TAB] };
    const question = this.#screens.ask(owner, contents, message);
    void session.captureSources({ thumbnail: { width: 240, height: 135 } }).then(
      (found) => {
        if (this.#screens.get(question.id) !== question) return;
        const sources = [THIS_TAB, ...found];
        this.#sources.set(question, sources);
        message.sources = sources;
        this.#screens.showAgain(owner);
      },
      () => {},
    );
    return question.answer;
  }

  #certificateFailed(
    session: Session,
    { contents, url, error, certificate }: CertificateProblem,
  ): boolean | Promise<boolean> {
    const owner = this.#ownerOf(contents, session);
    const host = URL.parse(url)?.host ?? '';
    if (this.#trusted.has(session, host, certificate.fingerprint)) return true;
    if (!owner) return false;
    // The failing load is itself a navigation of the page; only one that arrives elsewhere ends the question.
    return this.#certificates.ask(
      owner,
      contents,
      { host, error: error.startsWith('net::') ? error : `net::${error}`, ...certificate },
      { until: 'committed' },
    ).answer;
  }
}

/** Certificates that the user accepted for a host. What a private window accepts is forgotten with it. */
class TrustedCertificates {
  readonly #file: string;
  readonly #inMemory = new WeakMap<Session, Set<string>>();
  #stored: Set<string> | null = null;

  constructor(file: string) {
    this.#file = file;
  }

  has(session: Session, host: string, fingerprint: string): boolean {
    return fingerprint !== '' && this.#of(session).has(`${host} ${fingerprint}`);
  }

  add(session: Session, host: string, fingerprint: string): void {
    if (!host || !fingerprint) return;
    this.#of(session).add(`${host} ${fingerprint}`);
    if (session.persistent) writeJsonAtomic(this.#file, [...this.#of(session)]);
  }

  #of(session: Session): Set<string> {
    if (session.persistent) {
      this.#stored ??= new Set(
        readJson(this.#file, (value) =>
          Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : null,
        ),
      );
      return this.#stored;
    }
    const own = this.#inMemory.get(session) ?? new Set();
    this.#inMemory.set(session, own);
    return own;
  }
}

const originOf = (address: string): string => {
  const origin = URL.parse(address)?.origin;
  return origin && origin !== 'null' ? origin : '';
};
