/** Signs the user in to servers that ask for it: what the library keeps for that, and the way back from the user's browser. */
import { randomBytes } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type OAuthClientProvider, UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import type {
  OAuthClientInformationMixed,
  OAuthClientMetadata,
  OAuthTokens,
} from '@modelcontextprotocol/sdk/shared/auth.js';
import { readJson, writeJsonAtomic } from '../base/files.ts';

export type Loopback = {
  redirectUrl: string;
  /** The code that the user's browser brings back. `state` is from the address of the sign-in page. */
  waitForCode(timeoutMs: number, state?: string): Promise<string>;
  close(): void;
};
export type SignIn = {
  /** The folder for this server's sign-in, inside the one for all servers. */
  folder: string;
  /** The server's address. A sign-in is valid only for this address, whatever the server's name. */
  server: string;
  redirectUrl: string;
  /**
   * Opens the sign-in page. If omitted, the user is never asked: a stored sign-in is used and renewed, and once it has expired, the server
   * refuses.
   */
  open?: (url: string) => void;
};

const FILES = { client: 'client.json', tokens: 'tokens.json', verifier: 'verifier.json' } as const;
const SERVER = 'server.json';
const KEPT = { secret: true, indent: 2 } as const;

export class FileOAuthProvider implements OAuthClientProvider {
  readonly #options: SignIn;
  readonly #state = randomBytes(16).toString('hex');
  lastAuthUrl = '';

  constructor(options: SignIn) {
    this.#options = options;
  }

  get redirectUrl(): string {
    return this.#options.redirectUrl;
  }

  get clientMetadata(): OAuthClientMetadata {
    return {
      client_name: 'Quib Vantle',
      redirect_uris: [this.redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    };
  }

  /** The library reads this when the user has to sign in. */
  state(): string {
    if (!this.#options.open) throw new UnauthorizedError('The server wants you to sign in');
    return this.#state;
  }

  clientInformation(): OAuthClientInformationMixed | undefined {
    const client = this.#read<OAuthClientInformationMixed>('client');
    // Without a known client, the library would register us with a redirect address where nothing listens.
    if (!client && !this.#options.open) this.state();
    return client;
  }

  saveClientInformation(client: OAuthClientInformationMixed): Promise<void> {
    return this.#write('client', client);
  }

  tokens(): OAuthTokens | undefined {
    return this.#read<OAuthTokens>('tokens');
  }

  saveTokens(tokens: OAuthTokens): Promise<void> {
    return this.#write('tokens', tokens);
  }

  saveCodeVerifier(verifier: string): Promise<void> {
    return this.#write('verifier', { verifier });
  }

  codeVerifier(): string {
    const verifier = this.#read<{ verifier?: string }>('verifier')?.verifier;
    if (!verifier) throw new Error('Missing PKCE code verifier');
    return verifier;
  }

  redirectToAuthorization(url: URL): void {
    this.lastAuthUrl = url.href;
    this.#options.open?.(url.href);
  }

  async invalidateCredentials(scope: 'all' | 'client' | 'tokens' | 'verifier' | 'discovery'): Promise<void> {
    const names = scope === 'all' ? Object.values(FILES) : scope === 'discovery' ? [] : [FILES[scope]];
    await Promise.all(names.map((name) => rm(join(this.#options.folder, name), { force: true })));
  }

  /** Called when the user removes the server. */
  async forget(): Promise<void> {
    if (this.#isOurs()) await rm(this.#options.folder, { recursive: true, force: true });
  }

  #isOurs(): boolean {
    const { folder, server } = this.#options;
    return readJson(join(folder, SERVER), (value) => (value as { url?: unknown }).url) === server;
  }

  #read<Kept>(kind: keyof typeof FILES): Kept | undefined {
    if (!this.#isOurs()) return undefined;
    return readJson(join(this.#options.folder, FILES[kind]), (value) => value as Kept) ?? undefined;
  }

  async #write(kind: keyof typeof FILES, value: object): Promise<void> {
    const { folder, server } = this.#options;
    if (!this.#isOurs()) {
      await this.invalidateCredentials('all');
      await mkdir(folder, { recursive: true, mode: 0o700 });
      writeJsonAtomic(join(folder, SERVER), { url: server }, KEPT);
    }
    writeJsonAtomic(join(folder, FILES[kind]), value, KEPT);
  }
}

/** Listens on this machine for the user's browser, which the sign-in page redirects here. */
export async function startLoopback(): Promise<Loopback> {
  let wait: { state: string | undefined; settle: (outcome: { code: string } | { error: string }) => void } | null =
    null;
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
    if (!pathname.startsWith('/callback')) return void response.writeHead(404).end();
    const code = searchParams.get('code');
    const error = searchParams.get('error');
    const isMeant = code && (wait?.state === undefined || searchParams.get('state') === wait.state);
    response
      .writeHead(200, { 'content-type': 'text/html', connection: 'close' })
      .end(
        isMeant
          ? page('Connected ✓', 'You can close this tab and return to Quib Vantle.')
          : page('Authorization failed', error || 'No code returned.'),
      );
    wait?.settle(isMeant ? { code } : { error: error || 'No authorization code returned' });
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve));
  server.unref();
  const { port } = server.address() as AddressInfo;
  return {
    redirectUrl: `http://127.0.0.1:${port}/callback`,
    waitForCode: (timeoutMs, state) =>
      new Promise((resolve, reject) => {
        const timer = setTimeout(() => reject(new Error('Authorization timed out')), timeoutMs).unref();
        wait = {
          state,
          settle(outcome) {
            clearTimeout(timer);
            if ('code' in outcome) resolve(outcome.code);
            else reject(new Error(outcome.error));
          },
        };
      }),
    close() {
      wait?.settle({ error: 'The sign-in was not completed' });
      server.close();
    },
  };
}

const page = (heading: string, text: string): string =>
  `<!doctype html><meta charset="utf-8"><title>Quib Vantle</title><body style="font-family:system-ui;padding:40px;text-align:center"><h2>${heading}</h2><p>${asText(text)}</p>`;

const asText = (text: string): string => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);
