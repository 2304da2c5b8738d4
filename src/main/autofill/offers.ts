/** Offers to save logins that are typed into pages: once each, and only if the vault does not have them yet. */
import { createHash } from 'node:crypto';
import type { Contents, Sender } from '../../platform/index.ts';
import type { TypedLogin } from '../../shared/page-logins.ts';
import {
  askUser,
  failure,
  note,
  type StoredCredential,
  type VaultAccess,
  vaultAccess,
  wipe,
} from '../passwords/index.ts';
import { fields, perIdentity, type Shell } from '../shell/index.ts';
import { tellOfKeyring } from './no-keyring.ts';
import { inPage, secureOrigin } from './page.ts';

const NOTICE = 'password-automatic-capture';
const DETAIL = 'Rejecting continues without saving.';
/** How long the question about a login stays open. It blocks nobody, but the password must not stay in memory forever. */
const WAIT_MS = 5 * 60_000;
/** Anything a page does later than this is not a response to the submitted login. */
const TAKEN_MS = 15_000;
/** How long a user name waits for its password, which comes on the next page at the latest. */
const NAME_MS = 5 * 60_000;

/** Stop asking about logins that nobody typed after this many refusals, since a site could make up one after another. */
const MOST_REFUSALS = 3;

/** Called with the origin of each login that a page has accepted. */
export const loginsTaken = perIdentity(() => new Set<(origin: string) => void>());

type Origin = { access: VaultAccess; origin: string };
type Held = Origin & { typed: TypedLogin; path: string; drop(): void };

export class Offers {
  readonly #shell: Shell;
  readonly #names = new WeakMap<Contents, { origin: string; name: string; at: number }>();
  readonly #held = new WeakMap<Contents, Held>();
  /** Hashes of logins that the user declined to save, kept until the program quits, and refusals per site of those nobody typed. */
  readonly #declined = new Set<string>();
  readonly #refusals = new Map<string, number>();
  /** Hashes of logins with an open question. The page stays usable, so the same login may be submitted again. */
  readonly #asked = new Set<string>();
  /** Withdraws the questions about each page's last new login once the next one is sent there. Otherwise, they would pile up. */
  readonly #last = new WeakMap<Contents, AbortController>();

  constructor(shell: Shell) {
    this.#shell = shell;
  }

  /** Receives a submitted login. Whether the page accepted it shows when the page navigates, or when the page says so itself. */
  typed(sender: Sender, value: unknown): void {
    const { contents } = sender;
    const from = this.#originOf(sender);
    this.#held.get(contents)?.drop();
    if (!from || value === null) return;
    const watched = new DisposableStack();
    const typed = this.#complete(contents, from, value);
    const timer = setTimeout(() => watched.dispose(), TAKEN_MS);
    watched.defer(() => {
      clearTimeout(timer);
      this.#held.delete(contents);
    });
    watched.defer(contents.on('destroyed', () => watched.dispose()));
    watched.defer(
      contents.on('navigation-start', ({ mainFrame, sameDocument, byPage }) => {
        if (mainFrame && !sameDocument && !byPage) watched.dispose(); // the user left the page and abandoned the login
      }),
    );
    watched.defer(
      contents.on('committed', ({ mainFrame, sameDocument }) => {
        if (mainFrame && !sameDocument) void this.#answered(contents);
      }),
    );
    const path = new URL(sender.frame.url).pathname;
    this.#held.set(contents, { ...from, typed, path, drop: () => watched.dispose() });
  }

  taken({ contents }: Pick<Sender, 'contents'>): void {
    const held = this.#held.get(contents);
    held?.drop();
    if (held) void this.#offer(contents, held, held.typed);
  }

  /** A new document has loaded. If it asks for the login again, the site rejected it. */
  async #answered(contents: Contents): Promise<void> {
    const held = this.#held.get(contents);
    held?.drop();
    if (!held) return;
    const { access, origin, typed, path } = held;
    // After a password change, the same form may appear again with a confirmation.
    if (secureOrigin(contents.url) === origin && !typed.oldPassword) {
      await new Promise<void>((resolve) => {
        for (const event of ['dom-ready', 'stop-loading', 'destroyed'] as const) contents.once(event, () => resolve());
      });
      const next = await inPage(
        access,
        { guest: contents, origin },
        { do: 'find', path, fieldName: typed.fieldName },
        { patient: true }, // a busy page shows its form late, and we would offer to save a rejected password
      ).catch(
        () => null, // offer it anyway
      );
      if (next && 'found' in next && next.found) return;
    }
    await this.#offer(contents, held, typed);
  }

  named(sender: Sender, value: unknown): void {
    const from = this.#originOf(sender);
    if (from) this.#names.set(sender.contents, { origin: from.origin, name: String(value), at: Date.now() });
  }

  /** Null where nothing is saved: private windows, pages without TLS, and frames from other sites. */
  #originOf({ contents, frame }: Sender): Origin | null {
    const context = contents.window && this.#shell.contextOf(contents.window);
    const access = context && vaultAccess(context);
    const origin = secureOrigin(frame.url);
    return access && origin && origin === frame.origin && origin === secureOrigin(contents.url)
      ? { access, origin }
      : null;
  }

  /** The submitted login, with the user name from the previous page if that page asked only for the name. */
  #complete(contents: Contents, { origin }: Origin, value: unknown): TypedLogin {
    const sent = fields(value);
    const text = (member: unknown) => (typeof member === 'string' ? member : '');
    const before = this.#names.get(contents);
    const isFresh = before?.origin === origin && Date.now() - before.at < NAME_MS;
    return {
      username: text(sent.username).trim() || (isFresh ? before.name.trim() : ''),
      password: text(sent.password),
      byHand: sent.byHand === true,
      oldPassword: text(sent.oldPassword),
      title: text(sent.title),
      fieldName: text(sent.fieldName),
    };
  }

  async #offer(contents: Contents, { access, origin }: Origin, typed: TypedLogin): Promise<void> {
    for (const hear of loginsTaken.known(access.context.identity) ?? []) hear(origin);
    const found = typed.password ? lookUp(access, origin, typed) : null;
    const refusals = this.#refusals.get(origin) ?? 0;
    if (found && this.#asked.has(found.mark)) return;
    let last = this.#last.get(contents);
    // Without a username, it may be the second step of the same sign-in.
    if (typed.username || !last) {
      last?.abort();
      this.#last.set(contents, (last = new AbortController()));
    }
    if (!found || this.#declined.has(found.mark)) return;
    if (!typed.byHand && refusals >= MOST_REFUSALS) return;
    const { id, username, mark } = found;
    const gone = new AbortController();
    using watched = new DisposableStack();
    watched.defer(contents.on('destroyed', () => gone.abort()));
    this.#asked.add(mark);
    watched.defer(() => this.#asked.delete(mark));
    const replaced = id ? [] : [last.signal]; // a changed password must not be missed
    const limit = AbortSignal.any([gone.signal, AbortSignal.timeout(WAIT_MS), ...replaced]);
    const { shell, win } = access.context;
    const inFront = shell.windows.untilInFront(win, limit);
    if (inFront) await inFront;
    if (limit.aborted) return;
    const refused = await askUser(
      access,
      {
        title: id ? 'Update saved login?' : 'Save submitted login?',
        message: `${id ? 'Update' : 'Save'} the login just submitted on ${origin}?`,
        detail: username ? `Username: ${username}\n\n${DETAIL}` : DETAIL,
        button: id ? 'Update login' : 'Save login',
      },
      { manner: 'quiet', signal: limit },
    );
    if (refused) {
      if (limit.aborted) return; // no answer is not a refusal
      this.#declined.add(mark);
      if (!typed.byHand) this.#refusals.set(origin, refusals + 1);
      return;
    }
    const { password, title } = typed;
    try {
      access.vault.save({ ...(id && { id }), origin, username, password, title });
      if (id) note(access, NOTICE, 'Submitted login updated', 'The approved saved login was updated.');
      else note(access, NOTICE, 'Submitted login saved', 'The approved login was encrypted in the vault.');
    } catch {
      note(
        access,
        NOTICE,
        'Submitted login was not saved',
        'The page, approval, or encrypted vault changed before saving.',
      );
    }
  }
}

/** The login's user name, and the id of the saved login it replaces. Null when nothing changed or there is no vault. */
function lookUp(
  access: VaultAccess,
  origin: string,
  { username, password, oldPassword }: TypedLogin,
): { id?: string; username: string; mark: string } | null {
  const { vault, context } = access;
  let all: StoredCredential[];
  try {
    all = vault.snapshot();
  } catch (error) {
    if (failure(error).error === 'unavailable') tellOfKeyring(access);
    return null; // the panel shows the problem; don't repeat it at every login
  }
  const own = all.filter((login) => login.origin === origin);
  // Without a name, it may be for anyone: a teacher sets one pupil's password after another.
  const named = username ? own.find((login) => login.username === username) : undefined;
  // A new password often comes with no user name or a different one, so the old password identifies the saved login that changes.
  const changed = oldPassword ? [named, ...own].find((login) => login?.password === oldPassword) : undefined;
  const same = own.find((login) => login.password === password && (!username || !login.username)); // or generated before the name was typed
  const known = changed ?? named ?? same;
  const name = changed?.username || username || (known?.username ?? '');
  const isKnown = known?.password === password && known.username === name;
  const id = known?.id;
  wipe(all);
  if (isKnown) return null;
  const mark = createHash('sha256')
    .update(JSON.stringify([context.localId, origin, name, password]))
    .digest('base64');
  return { ...(id && { id }), username: name, mark };
}
