/** The user's account at the code host: one token, which only the system's keyring can open. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { OpenOwnWindow, Secrets, System } from '../../platform/index.ts';
import type { Settings } from '../../shared/settings.ts';
import type { DeviceCode } from '../../windows/device-code/contract.ts';
import { readBytes, writeFileAtomic } from '../base/files.ts';
import { httpJson, pollDeviceToken, startDeviceFlow } from './device-flow.ts';

export type GitHubAuthOptions = {
  userData: string;
  settings: Pick<Settings, 'codeHost' | 'codeHostClient' | 'codeHostScopes'>;
  secrets: Secrets;
  system: Pick<System, 'openExternal'>;
  openWindow: OpenOwnWindow;
};

export class GitHubAuth {
  readonly #options: GitHubAuthOptions;
  readonly #tokenFile: string;
  #token: string | null = null;
  #signIn: Promise<string | null> | null = null;

  constructor(options: GitHubAuthOptions) {
    this.#options = options;
    this.#tokenFile = join(options.userData, 'github-token.bin');
  }

  getToken(): string | null {
    this.#token ??= readBytes(this.#tokenFile, (sealed) => this.#options.secrets.decrypt(sealed));
    return this.#token;
  }

  hasToken(): boolean {
    return this.getToken() !== null;
  }

  clearToken(): void {
    this.#token = null;
    rmSync(this.#tokenFile, { force: true });
  }

  /** Signs the user in if necessary. Null if that ends without a token; rejects if the code host is unreachable. */
  async ensureToken(): Promise<string | null> {
    const known = this.getToken();
    if (known) return known;
    this.#signIn ??= this.#run().finally(() => {
      this.#signIn = null;
    });
    return this.#signIn;
  }

  async #run(): Promise<string | null> {
    const { settings, system, openWindow } = this.#options;
    const client = { client_id: settings.codeHostClient, scope: settings.codeHostScopes };
    const start = await startDeviceFlow(settings.codeHost, client);
    if (!start) return null;
    const window = await openWindow<DeviceCode>('device-code', {
      title: 'Connect GitHub',
      width: 420,
      height: 360,
      given: { code: start.userCode, place: `${settings.codeHost}/login/device`.replace(/^\w+:\/\//, '') },
    });
    const closed = new AbortController();
    void window.answer.then(() => closed.abort());
    const openPage = () => void system.openExternal(start.verifyUrl).catch(() => {}); // the window shows the address anyway
    window.on('open', openPage);
    openPage();
    const { signal } = closed;
    try {
      const token = await pollDeviceToken(
        {
          post: (body) =>
            httpJson(`${settings.codeHost}/login/oauth/access_token`, { client_id: client.client_id, ...body }, signal),
          async sleep(ms) {
            await delay(ms, null, { signal });
          },
        },
        start,
      );
      this.#keep(token);
      return token;
    } catch {
      return null;
    } finally {
      window.close();
    }
  }

  #keep(token: string): void {
    this.#token = token;
    try {
      writeFileAtomic(this.#tokenFile, this.#options.secrets.encrypt(token), { secret: true, precious: true });
    } catch {
      /* without a keyring the sign-in lasts until the browser quits */
    }
  }
}

/** For a program that acts as the user there. Git asks the helper for this host only, and its own settings stay unchanged. */
export const githubAuthEnv = (token: string, codeHost: string): Record<string, string> => ({
  GH_TOKEN: token,
  GITHUB_TOKEN: token,
  GIT_CONFIG_COUNT: '1',
  GIT_CONFIG_KEY_0: `credential.${codeHost}.helper`,
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the shell fills it in
  GIT_CONFIG_VALUE_0: '!f() { echo "username=x-access-token"; echo "password=${GH_TOKEN}"; }; f',
});
