/**
 * The sign-in of the person whose data an account has, for everything that acts in their name. If someone else signs in on one of its
 * pages, they get their own account in a moment. Until the service has said who that is, nothing here acts for them.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as later } from 'node:timers/promises';
import { Emitter } from '../../platform/index.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import type { Identity } from '../identities/index.ts';
import { perIdentity, type Shell } from '../shell/index.ts';
import { isAuthCookie, readAuthToken } from './auth-cookies.ts';

/** How long to wait for the service to say who just signed in. */
const ANSWER_MS = 5000;

type Events = {
  changed: [token: string];
  /** The service does not accept the sign-in that an earlier run has left. */
  refused: [];
};

class OwnSignIn extends Emitter<Events> {
  readonly #file: string;
  readonly #read: () => Promise<string>;
  /** Fingerprint of the sign-in that the service last confirmed: the next start may be offline, or have no window that asks the service. */
  #known: string;
  #token = '';

  constructor({ root, session, ends }: Identity, { settings }: Shell) {
    super();
    this.#file = join(root!, 'own-sign-in.json');
    this.#known = readJson(this.#file, (value) => String((value as { token: unknown }).token)) ?? '';
    this.#read = () => readAuthToken(session.cookies, settings).catch(() => '');
    ends.defer(
      session.cookies.on('changed', ({ cookie, removed, cause }) => {
        if (isAuthCookie(cookie, settings) && !(removed && cause === 'overwrite'))
          this.#see(removed ? '' : cookie.value);
      }),
    );
  }

  /** The signed-in user's token; empty when nobody is signed in. */
  async token(): Promise<string> {
    const token = await this.#read();
    this.#see(token);
    if (token === this.#token) return token;
    const { promise, resolve } = Promise.withResolvers<void>();
    const stop = this.on('changed', () => resolve());
    await Promise.race([promise, later(ANSWER_MS, undefined, { ref: false })]);
    stop();
    return this.#token;
  }

  /** Whether the owner has ever been signed in here. */
  get isConfirmed(): boolean {
    return this.#known !== '';
  }

  knows(token: string): boolean {
    return fingerprint(token) === this.#known;
  }

  /** The service confirmed that this sign-in belongs to the account's own user. */
  confirm(token: string): void {
    const known = fingerprint(token);
    if (known !== this.#known) writeJsonAtomic(this.#file, { token: known }, { secret: true });
    this.#known = known;
    this.#use(token);
  }

  #see(token: string): void {
    if (!token || this.knows(token)) this.#use(token);
  }

  #use(token: string): void {
    if (token === this.#token) return;
    this.#token = token;
    this.emit('changed', token);
  }
}

/** The sign-in of each account. Private sessions have none. */
export const ownSignIns = perIdentity((identity, shell) => new OwnSignIn(identity, shell));

const fingerprint = (token: string) => createHash('sha256').update(token).digest('base64url');
