/**
 * Programs on this computer and devices in its network, which pages from the internet reach only if the user lets them: a player's server
 * at home, a tool that one is developing. Chromium 156 refuses embedded pages without asking anybody, and says so in their log alone.
 */
import { isNearHost } from '../../shared/web-address.ts';
import type { Unlisten } from '../events.ts';
import type { LetSites } from './let-sites.ts';
import type { Page } from './page.ts';

const REFUSAL = /access the `(loopback|local)` address space|ERR_BLOCKED_BY_LOCAL_NETWORK_ACCESS/;
/** For WebSockets the engine gives no reason. */
const SOCKET = /^WebSocket connection to '([^']*)' failed: $/;

export class LocalNetwork {
  readonly #rights: LetSites[];
  readonly #sites = new Map<string, Unlisten[]>();

  constructor(rights: LetSites[]) {
    this.#rights = rights;
  }

  /** The user's decision applies from the next page's first request. */
  goes({ session }: Page, url: string): void {
    const origin = originOf(url);
    if (session.permissions.stateOf('local-network', origin) === 'allow') return this.#let(origin);
    for (const end of this.#sites.get(origin) ?? []) end();
    this.#sites.delete(origin);
  }

  /** The page has to retry on its own: the refused request is lost. */
  async logged(page: Page, text: string): Promise<void> {
    const { url } = page;
    const socket = SOCKET.exec(text)?.[1];
    if (!REFUSAL.test(text) && !(socket && isNear(socket) && !isNear(url))) return;
    if (await page.session.permissions.asked(page, { permission: 'localNetwork', url })) this.#let(originOf(url));
  }

  #let(origin: string): void {
    if (!this.#sites.has(origin))
      this.#sites.set(
        origin,
        this.#rights.map((right) => right.let(origin)),
      );
  }
}

const isNear = (url: string): boolean => isNearHost(URL.parse(url)?.hostname ?? '');
const originOf = (url: string): string => URL.parse(url)?.origin ?? '';
