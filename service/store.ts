/** What the service remembers between starts: its keys and the accounts. Without a folder it remembers nothing. */
import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { type Identity, makeAuthority, makeCertificate } from './certificate.ts';
import type { Held, Subscription } from './push.ts';

export type Account = {
  userId: string;
  name: string;
  creditsUsd: number;
  subscribed: boolean;
  searchEngineId?: string;
};

type Stored = {
  name: string;
  ca: string;
  server: Identity;
  accounts: Record<string, Account>;
  tokens: Record<string, string>;
  /** The ports of the last start, with TLS and without; a browser that starts quickly relies on them. */
  ports?: number[];
  pushes?: Pushes;
};
type Pushes = { subscriptions: Record<string, Subscription>; held: Held[] };

export class Store {
  readonly file: string | undefined;
  readonly #data: Stored;
  /** Called when sign-ins are revoked. */
  readonly signedOut = new Set<() => void>();

  constructor(name: string, file?: string) {
    this.file = file;
    const known = read(file, name);
    this.#data = known ?? create(name);
    if (!known) this.save();
  }

  get ports(): number[] {
    return this.#data.ports ?? [];
  }
  set ports(ports: number[]) {
    if (String(ports) === String(this.ports)) return;
    this.#data.ports = ports;
    this.save();
  }

  get pushes(): Pushes {
    return (this.#data.pushes ??= { subscriptions: {}, held: [] });
  }

  get ca(): string {
    return this.#data.ca;
  }
  get server(): Identity {
    return this.#data.server;
  }

  account(token: string | undefined): Account | undefined {
    const userId = token && Object.hasOwn(this.#data.tokens, token) ? this.#data.tokens[token] : undefined;
    return userId === undefined ? undefined : this.#data.accounts[userId];
  }

  accountOf(userId: string): Account | undefined {
    return Object.hasOwn(this.#data.accounts, userId) ? this.#data.accounts[userId] : undefined;
  }

  people(): { id: string; name: string }[] {
    return Object.values(this.#data.accounts).map(({ userId, name }) => ({ id: userId, name }));
  }

  /** The same name is always the same account, wherever the user signs in. */
  signIn(name: string): string {
    const known = this.#named(name);
    const account = known ?? { userId: randomUUID(), name, creditsUsd: 12.4, subscribed: false };
    const token = randomBytes(24).toString('base64url');
    this.#data.accounts[account.userId] = account;
    this.#data.tokens[token] = account.userId;
    this.save();
    return token;
  }

  /** Returns false if somebody else has the name: one of the two could never sign in again. */
  rename(account: Account, name: string): boolean {
    if ((this.#named(name) ?? account) !== account) return false;
    account.name = name;
    this.save();
    return true;
  }

  #named(name: string): Account | undefined {
    return Object.values(this.#data.accounts).find((account) => account.name.toLowerCase() === name.toLowerCase());
  }

  signOut(token: string): void {
    delete this.#data.tokens[token];
    this.save();
    for (const hear of this.signedOut) hear();
  }

  signOutAll(): void {
    this.#data.tokens = {};
    this.save();
    for (const hear of this.signedOut) hear();
  }

  /** Revokes the person's sign-ins. `keepsName`: others still need to know who wrote to them. */
  forget(userId: string, { keepsName }: { keepsName: boolean }): void {
    const { accounts, tokens, pushes } = this.#data;
    for (const [token, owner] of Object.entries(tokens)) if (owner === userId) delete tokens[token];
    if (pushes) pushes.held = pushes.held.filter((held) => held.userId !== userId);
    if (!keepsName) delete accounts[userId];
    this.save();
    for (const hear of this.signedOut) hear();
  }

  save(): void {
    if (!this.file) return;
    const aside = `${this.file}.${process.pid}-1.tmp`;
    try {
      mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 });
      writeFileSync(aside, JSON.stringify(this.#data), { mode: 0o600 });
      renameSync(aside, this.file);
    } catch (error) {
      rmSync(aside, { force: true });
      console.error('[service] not saved, a full disk perhaps; the next change tries again:', error);
    }
  }
}

function read(file: string | undefined, name: string): Stored | null {
  try {
    const stored = JSON.parse(readFileSync(file ?? '', 'utf8')) as Stored;
    return stored.name === name && stored.ca && stored.server.key && stored.accounts && stored.tokens ? stored : null;
  } catch {
    return null;
  }
}

function create(name: string): Stored {
  const authority = { name: 'Quibnet on this computer', ...makeAuthority('Quibnet on this computer') };
  // The authority's private key is not kept, so that nothing else can ever be signed with it.
  return {
    name,
    ca: authority.certificate,
    server: makeCertificate([name, `*.${name}`], authority),
    accounts: {},
    tokens: {},
  };
}
