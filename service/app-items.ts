/** What the small apps ask of the service. Each page only reaches the items of its own app, and those of the person who is signed in. */
import type { Call } from './api.ts';
import { apps } from './apps.ts';
import { type ItemChange, type ItemNews, Items } from './items.ts';
import { Lines } from './lines.ts';
import { cookie } from './pages.ts';
import type { Store } from './store.ts';

const PATH = '/items';
const LONGEST_NAME = 200;

/** What a page starts with. */
export type OwnItems = ItemNews & { person: string };
/** `person`: whom the page belongs to. Somebody else may have signed in since. */
export type ItemWish = { person: string; since: number; changes: ItemChange[] };

export class AppItems {
  readonly #file: string | undefined;
  readonly #lines: Lines;
  readonly #watchers = new Set<{ person: string; app: string; tell(version: number | null): void }>();
  #items: Items | null = null;

  constructor(store: Store, name: string, file: string | undefined) {
    this.#file = file;
    const appAt = (site: string) => apps.find((one) => one.hasItems && site === `${one.subdomain}.${name}`)?.subdomain;
    this.#lines = new Lines({
      ...{ store, name },
      serves: (path, site) => path === PATH && appAt(site) !== undefined,
      join: ({ account, site, origin, say, gone }) => {
        if (origin !== `https://${site}`) return;
        const place = { person: account.userId, app: appAt(site)! };
        const tell = (version: number | null) => say({ emit: 'items', data: version });
        const watcher = { ...place, tell };
        this.#watchers.add(watcher);
        tell(this.#opened.version(place));
        gone(() => this.#watchers.delete(watcher));
      },
    });
    // Pages that are still open then ask, and learn that they may not show anything anymore.
    store.signedOut.add(() => {
      for (const { tell } of this.#watchers) tell(null);
    });
  }

  /** Opened when the first app needs it, since most browser starts should not wait for it. */
  get #opened(): Items {
    return (this.#items ??= new Items(this.#file));
  }

  of(person: string, app: string): OwnItems {
    return { person, ...this.#opened.since({ person, app }, 0) };
  }

  /** Returns false if the address does not belong to an app's items. */
  answer({ url, request, response, body, store, subdomain: app }: Call): boolean {
    if (url.pathname !== PATH || !apps.some((one) => one.hasItems && one.subdomain === app)) return false;
    const json = (status: number, value: unknown) => {
      response
        .writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
        .end(JSON.stringify(value));
      return true;
    };
    const { origin = url.origin } = request.headers;
    if (origin !== url.origin) return json(403, { error: 'These are the items of another app.' });
    if (request.method !== 'POST') return json(405, { error: 'Use POST.' });
    const wish = readWish(body);
    if (!wish) return json(400, { error: 'Malformed request.' });
    const { person, since, changes } = wish;
    if (store.account(cookie({ request }))?.userId !== person) return json(401, { error: 'Please sign in.' });
    const place = { person, app };
    const hasChanged = this.#opened.change(place, changes);
    const news = this.#opened.since(place, since);
    json(200, news); // before the others hear of it, so that this page doesn't ask once more
    if (hasChanged)
      for (const watcher of this.#watchers)
        if (watcher.person === person && watcher.app === app) watcher.tell(news.version);
    return true;
  }

  forget(person: string): void {
    this.#opened.forget(person);
  }

  upgrade(...request: Parameters<Lines['upgrade']>): boolean {
    return this.#lines.upgrade(...request);
  }

  close(): void {
    this.#lines.close();
    this.#items?.close();
    this.#items = null;
  }
}

function readWish(body: string): ItemWish | null {
  try {
    const wish = JSON.parse(body) as ItemWish;
    const isName = (value: unknown) => typeof value === 'string' && value !== '' && value.length <= LONGEST_NAME;
    const isChange = ({ id, writer, turn, was, value }: ItemChange) =>
      isName(id) && isName(writer) && Number.isSafeInteger(turn) && Number.isSafeInteger(was) && value !== undefined;
    return isName(wish.person) && Number.isSafeInteger(wish.since) && wish.changes.every(isChange) ? wish : null;
  } catch {
    return null;
  }
}
