/** Sessions whose cookies live in memory, and whose pages ask for nothing. */
import type { Contents } from '../contents.ts';
import { Emitter } from '../events.ts';
import type { Cookie, Cookies, CookieToSet, Session, Sessions } from '../session.ts';
import type { FakeContents } from './fake-windows.ts';

export class FakeCookies
  extends Emitter<{ changed: [CookieChange]; known: [Cookie[]]; unread: [] }>
  implements Cookies
{
  readonly unread = false;
  #jar: Cookie[] = [];

  async get({ url, name, domain }: Parameters<Cookies['get']>[0]): Promise<Cookie[]> {
    const hosts = url ? [url].flat().map((one) => new URL(one).hostname) : null;
    return this.#jar.filter(
      (cookie) =>
        (!name || cookie.name === name) &&
        (!hosts || hosts.some((host) => isSentTo(host, cookie))) &&
        (!domain || `.${cookie.domain.replace(/^\./, '')}`.endsWith(`.${domain}`)),
    );
  }

  async set({ url, ...more }: CookieToSet): Promise<void> {
    const cookie: Cookie = {
      domain: new URL(url).hostname,
      path: '/',
      secure: false,
      httpOnly: false,
      sameSite: 'unspecified',
      ...more,
    };
    const old = this.#jar.find(
      (one) => one.name === cookie.name && one.domain === cookie.domain && one.path === cookie.path,
    );
    this.#jar = [...this.#jar.filter((one) => one !== old), cookie];
    if (old?.value === cookie.value) return;
    if (old) this.emit('changed', { cookie: old, removed: true, cause: 'overwrite' });
    this.emit('changed', { cookie, removed: false, cause: 'explicit' });
  }

  remove(url: string, name: string): Promise<void> {
    return this.clear((cookie) => cookie.name === name && isSentTo(new URL(url).hostname, cookie));
  }

  async clear(fits: (cookie: Cookie) => boolean): Promise<void> {
    const gone = this.#jar.filter(fits);
    this.#jar = this.#jar.filter((cookie) => !gone.includes(cookie));
    for (const cookie of gone) this.emit('changed', { cookie, removed: true, cause: 'explicit' });
  }

  async look(): Promise<void> {}

  async exchange(gone: readonly Cookie[], next: readonly CookieToSet[]): Promise<void> {
    const keyOf = ({ name, domain, path }: Cookie) => `${name} ${domain} ${path}`;
    const keys = new Set(gone.map(keyOf));
    await this.clear((cookie) => keys.has(keyOf(cookie)));
    for (const cookie of next) await this.set(cookie);
  }
}
type CookieChange = { cookie: Cookie; removed: boolean; cause: 'explicit' | 'overwrite' | 'expired' };

const isSentTo = (host: string, { domain }: Cookie): boolean =>
  domain.startsWith('.') ? `.${host}`.endsWith(domain) : host === domain;

export class FakeSession implements Session {
  readonly partition: string;
  readonly cookies = new FakeCookies();
  readonly pages = new Set<FakeContents>();
  theme: Session['theme'] = null;

  constructor(partition: string) {
    this.partition = partition;
  }

  get persistent(): boolean {
    return this.partition === '' || this.partition.startsWith('persist:');
  }
  contents(): Contents[] {
    return [...this.pages];
  }
  clearStorage(): Promise<void> {
    return this.cookies.clear(() => true);
  }
  forget(): Promise<void> {
    return this.clearStorage();
  }

  onPermissionRequest(): void {}
  onPermissionCheck(): void {}
  onCertificateError(): void {}
  onServerLogin(): void {}
  onTabBack(): void {}
  onDisplayMedia(): void {}
  onDownload = () => () => {};
  onRequest = () => () => {};
  serve = () => () => {};
  addScript = () => () => {};
  filterRequests = () => () => {};
  captureSources = async () => [];
  wakeWorker: Session['wakeWorker'] = async () => false;
}

export class FakeSessions implements Sessions {
  readonly #sessions = new Map<string, FakeSession>();

  of(partition: string): FakeSession {
    let session = this.#sessions.get(partition);
    if (!session) this.#sessions.set(partition, (session = new FakeSession(partition)));
    return session;
  }
  get default(): FakeSession {
    return this.of('');
  }
  letReachThisMachine = () => () => {};
  letNameSpeakers = () => () => {};
  filterRequests = () => () => {};
  addScript = () => () => {};
}
