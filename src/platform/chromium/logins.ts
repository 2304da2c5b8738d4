/**
 * Servers and proxies that want a name and a password. The engine refuses such a page (seen in 156), and only asks us for a
 * page whose requests are held. So the refused load is repeated with its document held, and nothing else ever is: the engine
 * itself keeps a right answer, in memory and for the partition alone.
 */
import { toEngineAddress } from '../../shared/own-address.ts';
import type { LoadFailure } from '../contents.ts';
import type { Login, LoginRequest } from '../session.ts';
import type { Fields } from './connection.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';

type Send = (method: string, params: Fields) => Promise<Fields>;

/** Of a load that was refused for want of a password, by the server or the proxy. */
const WANTED = new Set([-338, -127]);

/** The answers of one session. */
export class SessionLogins {
  judge: ((request: LoginRequest) => Promise<Login | null>) | null = null;
  readonly #asked = new Map<string, Promise<Login | null>>();

  /** Several pages of one place are one question. */
  ask(place: string, request: LoginRequest): Promise<Login | null> {
    if (!this.judge) return Promise.resolve(null);
    const asked = this.#asked.get(place) ?? this.judge(request).finally(() => this.#asked.delete(place));
    this.#asked.set(place, asked);
    return asked;
  }
}

/** The refused loads of one page and the frames in it. */
export class PageLogins {
  readonly #page: Page;
  readonly #send: Send;
  #holds = false;
  #lastPlace = '';
  /** Frames within the page that are loaded again, and the addresses for which the document at hand has had that. */
  readonly #frames = new Set<string>();
  readonly #repeated = new Set<string>();

  constructor(page: Page, send: Send) {
    this.#page = page;
    this.#send = send;
  }

  get holds(): boolean {
    return this.#holds;
  }

  retries({ code, mainFrame }: LoadFailure): boolean {
    const { session } = this.#page;
    if (!mainFrame || !WANTED.has(code) || this.#holds || !session.logins.judge) {
      this.end();
      return false;
    }
    this.#hold();
    this.#page.reload(); // which also sends a form again
    return true;
  }

  /** A frame within the page shows a refusal. Only another try tells whether it is about a name and a password. */
  frameRefused({ id, url }: FrameRecord): void {
    if (!this.#page.session.logins.judge || this.#repeated.has(url)) return;
    this.#repeated.add(url);
    this.#frames.add(id);
    if (!this.#holds) this.#hold();
    void this.#send('Page.navigate', { url: toEngineAddress(url), frameId: id });
  }

  frameArrived(id: string): void {
    if (this.#frames.delete(id) && this.#frames.size === 0) this.#release();
  }

  /** The page has its document, or will not get it. */
  end(): void {
    this.#frames.clear();
    this.#repeated.clear();
    if (this.#holds) this.#release();
  }

  #hold(): void {
    this.#holds = true;
    this.#lastPlace = '';
    const { method, params } = this.#page.session.requests.holdForLogin();
    this.#page.sendToFrames(method, params);
  }

  #release(): void {
    this.#holds = false;
    const { method, params } = this.#page.session.requests.release();
    this.#page.sendToFrames(method, params);
  }

  async wanted(send: Send, { requestId, authChallenge }: Fields): Promise<void> {
    const { origin, realm, source } = authChallenge;
    const place = JSON.stringify([origin, realm, source]);
    const again = place === this.#lastPlace;
    this.#lastPlace = place;
    const login = await this.#page.session.logins
      .ask(place, { contents: this.#page, origin, realm, proxy: source === 'Proxy', again })
      .catch(() => null);
    void send('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse: login
        ? { response: 'ProvideCredentials', username: login.name, password: login.secret }
        : { response: 'CancelAuth' },
    });
  }
}

/** The engine puts a blank page in place of what a server says to those without a password, unless that comes from us. */
export async function showRefusal(
  send: Send,
  { requestId, responseStatusCode: status, responseHeaders }: Fields,
): Promise<void> {
  const refused =
    status === 401 || status === 407 ? await send('Fetch.getResponseBody', { requestId }).catch(() => null) : null;
  if (!refused) return void send('Fetch.continueResponse', { requestId });
  const { body, base64Encoded } = refused;
  void send('Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    responseHeaders: responseHeaders.filter(
      ({ name }: Fields) => !/^(content-(encoding|length)|transfer-encoding)$/i.test(name),
    ), // the body comes unpacked
  });
}
