/** What pages ask of the user in the window that holds them: permissions for their site, a picture of the screen, trust in a certificate. */
import {
  type CaptureSource,
  type CertificateProblem,
  type Contents,
  type DisplayMediaAnswer,
  type DisplayMediaRequest,
  OWN_WORLD,
  type PermissionRequest,
  type Session,
  type Window,
} from '../../platform/index.ts';
import type { BridgeEventChannel, EventPayload } from '../../shared/bridge/bridge-port-protocol.ts';
import type { SitePermState } from '../../shared/records.ts';
import { isServiceOrigin } from '../../shared/settings.ts';
import { ulog } from '../base/ulog.ts';
import type { Identity } from '../identities/index.ts';
import { perShell, type Shell, type ShellWindowContext } from '../shell/index.ts';
import { type Question, Questions } from './questions.ts';
import { askForServerLogin } from './server-logins.ts';
import { normalizePerm, sitePermissions } from './site-permissions.ts';
import { TrustedCertificates } from './trusted-certificates.ts';

type MediaSource = Omit<CaptureSource, 'kind'> & { kind: CaptureSource['kind'] | 'tab' };

/**
 * Compared with the engine's own permission name, not the normalized one. A permission missing
 * here is allowed unless the user decided otherwise for the site.
 */
const SENSITIVE_PERMS = [
  'media',
  'geolocation',
  'notifications',
  'midi',
  'midiSysex',
  'pointerLock',
  'display-capture',
  'clipboard-read',
  'local-network',
];
/**
 * After this many refusals, a page's requests are denied without a prompt: it could keep embedding frames of new sites, each with its own.
 */
const MOST_REFUSALS = 3;
/**
 * Offered first in every picker. Its id is also the answer that stands for the asking page itself.
 */
const THIS_TAB: MediaSource = { id: 'this-tab', name: 'This tab', kind: 'tab' };

export const prompts = perShell((shell) => new Prompts(shell));

/**
 * Each kind of prompt takes the same path: the engine's request is matched to a window, stored
 * decisions are tried, and only then is a question asked, whose `answer` promise goes back to the
 * engine. The `answer…` methods settle that promise later, and only for the window that owns the
 * question.
 */
class Prompts {
  readonly #shell: Shell;
  readonly #trusted = new TrustedCertificates();
  /** Hosts whose certificates the user has trusted in this run. The engine no longer asks about them. */
  readonly #unverified = new WeakMap<Session, Set<string>>();
  /**
   * From an account's second storage to its main session. Windows are known by their main session
   * only, so requests from the second storage would otherwise find no owner.
   */
  readonly #mains = new WeakMap<Session, Session>();
  readonly #permissions: Questions<boolean>;
  readonly #certificates: Questions<boolean>;
  readonly #screens: Questions<DisplayMediaAnswer>;
  /**
   * What each screen question has offered so far, to check the chosen id against. Keyed weakly by
   * the question, so a list goes when its question does.
   */
  readonly #sources = new WeakMap<object, MediaSource[]>();

  constructor(shell: Shell) {
    this.#shell = shell;
    // Puts the question's id beside the members of its message, because the answer must name that
    // id.
    const show =
      <Channel extends BridgeEventChannel>(channel: Channel) =>
      ({ id, owner, message }: Pick<Question<unknown>, 'id' | 'owner' | 'message'>) =>
        owner.send(channel, ...([{ id, ...message }] as unknown as EventPayload<Channel>));
    const hide =
      (ui: Record<string, null>) =>
      ({ owner }: Pick<Question<unknown>, 'owner'>) =>
        owner.send('vantle:state', { ui });
    const wait = () => shell.platform.windows.untilPause();
    this.#permissions = new Questions({
      wait,
      refusal: false,
      show: show('vantle:permission-request'),
      hide: hide({ permission: null }),
      mostRefusals: MOST_REFUSALS,
    });
    this.#certificates = new Questions({
      wait,
      refusal: false,
      show: show('vantle:cert-request'),
      hide: hide({ certPrompt: null }),
    });
    this.#screens = new Questions<DisplayMediaAnswer>({
      wait,
      refusal: null,
      show: show('vantle:display-media-request'),
      // Dismissed by id, where the other two kinds clear a member of the window's state.
      hide: ({ id, owner }) => owner.send('vantle:display-media-dismiss', { id }),
    });
  }

  /** Also for requests that don't come from the engine, such as a page asking to show notifications. */
  async askPermission(
    owner: ShellWindowContext,
    guest: Contents,
    permission: string,
    requestingUrl: string,
    gone?: AbortSignal,
  ): Promise<boolean> {
    const decision = this.permissionState(owner, permission, requestingUrl);
    if (decision !== 'ask') return decision === 'allow';
    const subject = `${originOf(requestingUrl)} ${normalizePerm(permission) ?? permission}`;
    const isAllowed = await this.#permissions.ask(
      owner,
      guest,
      { permission, origin: requestingUrl },
      { subject, gone },
    ).answer;
    // As in the engine's own prompts, this counts as a click in the page: many calls go on to ask for the screen.
    if (isAllowed && originOf(guest.url) === originOf(requestingUrl))
      await guest.run('0', { world: OWN_WORLD, gesture: true }).catch(() => null);
    // Returned only after the gesture was given, so the page already has it when it continues. A
    // failure there doesn't change the answer.
    return isAllowed;
  }

  /** The current decision about a permission, without prompting. */
  permissionState(owner: ShellWindowContext, permission: string, requestingUrl: string): SitePermState {
    return this.#decide(owner, permission, originOf(requestingUrl), permission === 'display-capture');
  }

  /** Without `keep`, the site may ask again later. */
  answerPermission(context: ShellWindowContext, id: unknown, allow: boolean, keep: boolean): boolean {
    const question = this.#permissions.get(id);
    // Covers an unknown id as well as a question that belongs to another window.
    if (question?.owner !== context) return false;
    const kind = normalizePerm(question.message.permission);
    const origin = originOf(String(question.message.origin));
    // In a private window, or for a permission that isn't tracked, the answer counts for this one
    // request and nothing is stored.
    if (kind && keep && !context.isPrivate)
      sitePermissions.of(this.#shell).set(origin, kind, allow ? 'allow' : 'block', context.identity.accountId);
    this.#permissions.answer(question, allow);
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
    // Remembering is tied to the fingerprint, so another certificate of the same host is asked
    // about again. `remember` without `trust` stores nothing.
    if (trust && remember) this.#trusted.add(context.contentSession, this.#folderOf(context), host, fingerprint);
    if (trust) this.#letThrough(context.contentSession, host);
    this.#certificates.answer(question, trust);
    return true;
  }

  /**
   * Settles the question with the chosen source, or with null if the choice can't be honoured. The
   * sources are looked up again after the choice, so the question has to be checked again after
   * that wait.
   */
  async answerScreen(
    context: ShellWindowContext,
    id: unknown,
    sourceId: unknown,
  ): Promise<{ ok: boolean; cancelled?: true }> {
    const question = this.#screens.get(id);
    if (question?.owner !== context) return { ok: false };
    const settle = (answer: DisplayMediaAnswer) => {
      this.#screens.answer(question, answer);
      return { ok: answer !== null };
    };
    // `ok` comes after the spread and replaces its false: cancelling refuses the page but is a
    // valid reply.
    if (!sourceId) return { ...settle(null), ok: true, cancelled: true };
    // Only an offered id counts. Until the other sources are found, that is this tab alone.
    const offered = (this.#sources.get(question) ?? [THIS_TAB]).find((source) => source.id === sourceId);
    if (!offered) return settle(null);
    // The page may have closed or moved to another window while the picker was open.
    if (offered.kind === 'tab')
      return settle(question.guest.window === context.win && !question.guest.destroyed ? 'this-tab' : null);
    // A window or screen may have gone since it was offered. If the lookup fails, the list is
    // empty and the request is refused.
    const live = await context.contentSession.captureSources({}).catch(() => []);
    const source = live.find((one) => one.id === offered.id && one.kind === offered.kind);
    // During the lookup the question may have been answered or withdrawn, and it must not be
    // settled twice.
    if (context.win.destroyed || this.#screens.get(id) !== question) return { ok: false };
    return settle(source ? { id: source.id, name: source.name } : null);
  }

  /**
   * Records the host and tells every open window of the session, not just the one that asked,
   * since they share what the engine lets through.
   */
  #letThrough(session: Session, host: string): void {
    this.#unverified.set(session, (this.#unverified.get(session) ?? new Set()).add(host));
    for (const win of this.#shell.windows.all()) {
      const context = this.#shell.contextOf(win);
      if (context?.contentSession === session) this.#tellUnverified(context);
    }
  }

  #tellUnverified({ contentSession, send }: ShellWindowContext): void {
    const hosts = this.#unverified.get(contentSession);
    if (hosts) send('vantle:unverified-hosts', [...hosts]);
  }

  /** A reloaded chrome page has lost its prompts and what it was told. */
  showAgain(context: ShellWindowContext): void {
    this.#tellUnverified(context);
    for (const kind of [this.#permissions, this.#certificates, this.#screens]) kind.showAgain(context);
  }

  /** `main` is the account's main session, if `session` is its second storage. */
  attach(session: Session, main = session): void {
    // Recorded only for a second storage. Any other session counts as its own main.
    if (main !== session) this.#mains.set(session, main);
    session.onPermissionRequest((request) => this.#requested(session, request));
    session.onPermissionCheck((permission, origin) => this.#stateIn(session, permission, origin));
    session.onDisplayMedia((request) => this.#shareScreen(session, request));
    session.onCertificateError((problem) => this.#certificateFailed(session, problem));
    session.onServerLogin((request) => askForServerLogin(this.#shell, request));
  }

  /**
   * Refuses the permission questions still open in the identity's windows, so that no request is
   * left waiting, and then detaches the permission handlers from its session.
   */
  release(identity: Identity): void {
    const { session } = identity;
    this.#permissions.refuse(({ owner }) => owner.identity === identity);
    session.onPermissionRequest(null);
    session.onPermissionCheck(null);
    this.#trusted.release(session);
  }

  /** The window that contains the page, if it belongs to this session's identity. */
  #ownerOf(page: Contents, session: Session): ShellWindowContext | null {
    const context = page.window && !page.destroyed ? this.#shell.contextOf(page.window as Window) : null;
    // Without a context the left side is undefined, which equals no session, so the result is null
    // and the callers refuse.
    return context?.contentSession === this.#mainOf(session) ? context : null;
  }

  #mainOf(session: Session): Session {
    return this.#mains.get(session) ?? session;
  }

  #requested(
    session: Session,
    { contents, permission, requestingUrl, mediaTypes, gone }: PermissionRequest,
  ): boolean | Promise<boolean> {
    const owner = this.#ownerOf(contents, session);
    if (!owner) return false;
    // The window's own interface gets what it asks for, without a prompt or a stored decision.
    if (contents === owner.win.contents) return true;
    // A `media` request that names no media types is a request for the screen. With `['audio']` it
    // stays `media` and may prompt.
    const screen = permission === 'display-capture' || (permission === 'media' && mediaTypes.length === 0);
    return this.askPermission(owner, contents, screen ? 'display-capture' : permission, requestingUrl, gone);
  }

  /**
   * The check names no page, so the first window of the session stands in. That is enough, because
   * the decision depends only on the account and on whether the window is private. With no window
   * open the state is `ask`.
   */
  #stateIn(session: Session, permission: string, origin: string): SitePermState {
    const owner = this.#shell.windows
      .all()
      .map((window) => this.#shell.contextOf(window))
      .find((context) => context?.contentSession === this.#mainOf(session));
    return owner ? this.#decide(owner, permission, origin, permission === 'display-capture') : 'ask';
  }

  /**
   * The order matters: a private window blocks notifications whatever is stored, then the user's
   * decision applies, then the default. With nothing stored, `geolocation` gives `ask`, while
   * `display-capture` gives `allow` because `screen` is true.
   */
  #decide(context: ShellWindowContext, permission: string, origin: string, screen: boolean): SitePermState {
    const kind = normalizePerm(permission);
    if (context.isPrivate && kind === 'notifications') return 'block';
    const stored =
      kind && origin ? sitePermissions.of(this.#shell).get(origin, kind, context.identity.accountId) : 'ask';
    if (stored !== 'ask') return stored;
    return screen || !SENSITIVE_PERMS.includes(permission) ? 'allow' : 'ask'; // the screen picker is itself a prompt
  }

  async #shareScreen(
    session: Session,
    { contents, origin, video, gone }: DisplayMediaRequest,
  ): Promise<DisplayMediaAnswer> {
    const owner = this.#ownerOf(contents, session);
    if (!owner || !video || contents === owner.win.contents) return null;
    // Only `block` ends it here. Even a stored `allow` leads to the picker, since the user must
    // still choose what to share.
    if (this.permissionState(owner, 'display-capture', origin) === 'block') return null;
    // A window has one picker at a time, so a newer request refuses the one before it.
    this.#screens.refuse((question) => question.owner === owner);
    const message = { origin, sources: [THIS_TAB] };
    // Asked at once with this tab alone, because finding the other sources takes time. If that
    // fails, the picker keeps offering just the tab.
    const question = this.#screens.ask(owner, contents, message, { gone });
    void session.captureSources({ thumbnail: { width: 240, height: 135 } }).then(
      (found) => {
        if (this.#screens.get(question.id) !== question) return;
        const sources = [THIS_TAB, ...found];
        // Both lists must change together: this one decides which ids are accepted, and the
        // message decides which are shown.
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
    if (!owner) return false;
    if (isServiceOrigin(url, this.#shell.settings)) return false; // an impostor would get the sign-in and all that the service may do here
    const host = URL.parse(url)?.host ?? '';
    const { fingerprint } = certificate;
    if (this.#trusted.has(owner.contentSession, this.#folderOf(owner), host, fingerprint)) {
      // Needed without a prompt too, so that the windows still list the host as unverified.
      this.#letThrough(owner.contentSession, host);
      return true;
    }
    // The error always gets one `net::` prefix. The spread adds the fingerprint, which
    // `answerCertificate` reads back from the message.
    const message = { host, error: error.startsWith('net::') ? error : `net::${error}`, ...certificate };
    return this.#certificates.ask(owner, contents, message, { subject: `${host} ${fingerprint}` }).answer;
  }

  /** The folder with the permissions that apply to the window. */
  #folderOf({ identity }: ShellWindowContext): string {
    return this.#shell.dataRoot(identity.accountId);
  }
}

/**
 * Empty for an address that can't be parsed or has an opaque origin, such as a `data:` address.
 * `#decide` then looks up no stored decision and uses the default.
 */
const originOf = (address: string): string => {
  const origin = URL.parse(address)?.origin;
  return origin && origin !== 'null' ? origin : '';
};
