/** Looks at the cookies of the sites that the user visits, without ever delaying their pages. */
import { promises, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Contents, Session } from '../../platform/index.ts';
import { isSensitiveKey } from '../../shared/history-url.ts';
import type { SealedDoc } from '../../shared/sync-wire.ts';
import { loginsTaken } from '../autofill/index.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { perIdentity } from '../shell/index.ts';
import { cookiesDeleted } from '../sites/index.ts';
import { lastLooks } from '../windows/index.ts';
import { CookieSync, domainOf } from './cookie-sync.ts';
import type { SavedJars } from './domain-jars.ts';
import { type EarlyVisit, EarlyVisits } from './early-visits.ts';
import { openDoc, sealDoc } from './envelope.ts';
import type { KeyedService } from './keyed-services.ts';

/** The delay between a change to a page and the cookie check, since pages set several in a row. */
const SETTLE_MS = 600;
/** The delay after user input, since signing out is often a click that loads nothing. */
const PRESS_MS = 2000;
/**
 * The minimum time between two reloads of a page. Otherwise, two devices that use a site at the same time could make each other reload it
 * forever.
 */
const AGAIN_MS = 30_000;
/** When the remaining sites are checked, after startup. */
const EVERYWHERE_MS = 10_000;

/** Records early visits from the moment an account opens, which is before its first page. */
export const earlyVisits = perIdentity((identity, shell) => {
  const { session, ends } = identity;
  const early = ends.use(new EarlyVisits(session, shell.platform.contents));
  loginsTaken.of(shell, identity).add((origin) => early.signedIn(origin));
  return early;
});

export const cookies: KeyedService = (held) => {
  const { shell, identity, engine, msk, keyId, ends } = held;
  const { session } = identity;
  const folder = join(identity.root!, 'cookie-sync');
  void keepOnly(folder, keyId);
  const sync = new CookieSync({
    msk,
    // Only asks the engine for cookies while there is a page. Otherwise, it would open one for a moment.
    cookies: {
      get: async (filter) => {
        if (!hasPages(session)) throw new Error('No page is open.');
        return session.cookies.get(filter);
      },
      exchange: (gone, next) => session.cookies.exchange(gone, next),
    },
    serviceDomain: new URL(shell.settings.serviceOrigin).hostname,
    files: sealedFiles(join(folder, keyId), msk),
    isOpen: (domain) =>
      session.contents().some((page) => isVisited(page) && domainOf(URL.parse(page.url)?.hostname ?? '') === domain),
    early: (domain) => earlyVisits.of(shell, identity).cookiesOf(domain),
    service: {
      get isReady() {
        return held.isReady;
      },
      cookieGetByDomain: async (domainKey) => (await engine.req('cookieGetByDomain', { domainKey })).jars,
      cookieUpsert: async (jar) => (await engine.req('cookieUpsert', { ...jar, deviceId: engine.deviceId })).taken,
    },
  });
  ends.defer(engine.trackCookieJars((heads) => sync.hear(heads)));
  held.onReady((storage) => sync.ready(storage));

  const early = earlyVisits.of(shell, identity);
  const followed = new Map<Contents, Followed>();
  const begin = (page: Contents) => {
    if (page.session !== session || !isVisited(page)) return;
    const others = () => [...followed].flatMap(([other, { underway }]) => (other === page ? [] : (underway() ?? [])));
    followed.set(page, follow(page, sync, early.visitOf(page), others));
    page.once('destroyed', () => {
      followed.get(page)?.end();
      followed.delete(page);
    });
  };
  for (const page of session.contents()) begin(page);
  ends.defer(shell.platform.contents.on('created', begin));
  ends.defer(() => {
    for (const { end } of followed.values()) end();
  });
  ends.defer(
    shell.platform.engine.on('died', () => {
      early[Symbol.dispose]();
      sync.restart();
    }),
  );
  const rest = setTimeout(() => void sync.lookEverywhere().catch(() => {}), EVERYWHERE_MS).unref(); // fails while no page is open
  ends.defer(() => clearTimeout(rest));

  const hear = <Listener>(listeners: Set<Listener>, listener: Listener) => {
    listeners.add(listener);
    ends.defer(() => listeners.delete(listener));
  };
  hear(cookiesDeleted.of(shell, identity), (hosts) => sync.forget(hosts));
  hear(loginsTaken.of(shell, identity), (origin) => void sync.signedIn(origin));
  hear(lastLooks.of(shell), (window) =>
    Promise.all([...followed].map(([page, { lookNow }]) => page.window === window && lookNow())),
  );
};

const hasPages = (session: Session): boolean => session.contents().some(isVisited);
const isVisited = ({ kind }: Contents): boolean => kind === 'guest' || kind === 'popup';

/** Links in emails that confirm something, or that contain a secret. */
const ONE_TIME_PATH = /activat|confirm|invit|unsubscri|verif|(?=\w{0,19}\d)\w{20,}/i;

/** Whether an address may work only once. If it were requested again, the site would say that the link has expired. */
function servesOnce(address: string): boolean {
  const url = URL.parse(address);
  return url !== null && (ONE_TIME_PATH.test(url.pathname) || [...url.searchParams.keys()].some(isSensitiveKey));
}

/** Whether someone follows a link of the site itself. Such a link may do something, such as add to a cart, and must not do it twice. */
const isLinkWithin = (from: string, to: string): boolean =>
  from !== to && domainOf(URL.parse(from)?.hostname ?? '') === domainOf(URL.parse(to)?.hostname ?? '');

type Followed = {
  /** Checks the cookies immediately, if something may have changed since the last check. */
  lookNow(): Promise<void> | undefined;
  /** The address that the page has requested and not yet received. */
  underway(): string | null;
  end(): void;
};

/** `early`: the visit that the page made before sync started. `others`: what other pages have requested and not yet received. */
function follow(page: Contents, sync: CookieSync, early: EarlyVisit | null, others: () => string[]): Followed {
  let visit = 0;
  let requested: string | null = null;
  let arrived = Promise.withResolvers<void>();
  let lastAgain = 0;
  let timer: NodeJS.Timeout | null = null;
  const stopWaiting = () => {
    if (timer) clearTimeout(timer);
    timer = null;
  };
  const lookNow = () => {
    if (!timer) return;
    stopWaiting();
    return sync.look(page.url);
  };
  const lookSoon = (ms: number) => {
    stopWaiting();
    timer = setTimeout(lookNow, ms).unref();
  };
  /** Reloads the page if it was loaded without cookies that would be sent now. */
  const loadAgain = async (mine: number, url: string) => {
    await arrived.promise;
    if (mine !== visit || page.destroyed) return;
    await sync.arrived(url);
    if (mine !== visit || page.destroyed || page.pressed || Date.now() - lastAgain < AGAIN_MS) return;
    const wanted = servesOnce(url) ? page.url : url;
    if (servesOnce(wanted)) return;
    lastAgain = Date.now();
    if (page.url === wanted) page.reload({ isOwn: true });
    else page.undo(wanted); // the page had been redirected to a sign-in page, which nobody wants to go back to
  };
  const go = async (url: string, mayRepeat: boolean) => {
    const mine = ++visit;
    if ((await sync.onNavigate(url, others())) && mayRepeat) await loadAgain(mine, url);
  };
  const stops = [
    page.on('navigation-start', ({ url, mainFrame, sameDocument, sendsForm = false }) => {
      if (!mainFrame || sameDocument) return;
      arrived = Promise.withResolvers();
      requested = url;
      void go(url, !sendsForm && !isLinkWithin(page.url, url));
    }),
    page.on('committed', ({ mainFrame, sameDocument }) => {
      if (!mainFrame) return;
      if (!sameDocument) {
        arrived.resolve();
        requested = null;
      }
      lookSoon(SETTLE_MS);
    }),
    page.on('finished-load', () => lookSoon(SETTLE_MS)),
    page.on('input', () => lookSoon(PRESS_MS)),
  ];
  if (early) {
    if (page.url) arrived.resolve();
    else requested = early.url;
    void go(early.url, !early.sendsForm);
  }
  return {
    lookNow,
    underway: () => (page.loading ? requested : null),
    end() {
      stopWaiting();
      for (const stop of stops) stop();
    },
  };
}

/** Deletes files encrypted with another key, which can't be opened anymore. */
async function keepOnly(folder: string, keyId: string): Promise<void> {
  for (const name of await promises.readdir(folder).catch(() => []))
    if (name !== keyId) await promises.rm(join(folder, name), { recursive: true, force: true }).catch(() => {});
}

/** These files contain sign-ins, so they are encrypted with the account's key. */
function sealedFiles(folder: string, msk: Uint8Array) {
  const place = (name: string) => `quib-sync:own-cookies:${name}`;
  return {
    names(): string[] {
      try {
        return readdirSync(folder).filter((name) => /^[\w-]+$/.test(name));
      } catch {
        return []; // nothing has been saved yet
      }
    },
    load: (name: string) =>
      readJson(join(folder, name), (doc) => openDoc(msk, place(name), doc as SealedDoc) as SavedJars),
    save: (name: string, jars: SavedJars) =>
      writeJsonAtomic(join(folder, name), sealDoc(msk, place(name), jars), { secret: true }),
  };
}
