/** The code host's own sign-in, in the storage of providers' pages, which are signed in by it as well. */
import type { Contents, Platform, Session, Window } from '../../platform/index.ts';
import type { Settings } from '../../shared/settings.ts';

/** Where the code host redirects after sign-in. Nothing needs to listen there. */
const CALLBACK = '*://127.0.0.1*/github/callback*';
/** How long the window stays open after sign-in, so that its last page can confirm success. */
const CLOSE_MS = 1200;
const ABORTED = -3;

/** Resolves when the sign-in page has loaded. The app finds out in other ways whether the user has signed in. */
export async function openLoginWindow(
  { platform, settings }: { platform: Platform; settings: Settings },
  session: Session,
  address: unknown,
  parent: Window | null,
): Promise<void> {
  const url = typeof address === 'string' ? URL.parse(address) : null;
  if (!url) throw new Error('github:open-login-window: invalid URL');
  const { host } = new URL(settings.codeHost);
  if (url.protocol !== 'https:' || url.host !== host)
    throw new Error(`github:open-login-window: refusing non-${host} URL ${url.host}`);

  // A fast page may finish loading before `openPage` returns, so every new page is tracked from the start.
  const loads = new Map<Contents, Promise<void>>();
  const stop = platform.contents.on('created', (page) => {
    if (page.session === session && page.kind === 'guest') loads.set(page, firstLoad(page));
  });
  const window = await platform.windows
    .openPage({ title: 'Sign in to GitHub', url: url.href, width: 520, height: 720, session })
    .finally(stop);
  const { contents } = window;

  const ends = new DisposableStack();
  window.once('closed', () => ends.dispose());
  if (parent) ends.defer(parent.once('closed', () => window.close()));
  const look = (reached: string) => {
    const { hostname, pathname } = URL.parse(reached) ?? {};
    if (hostname !== '127.0.0.1' || pathname !== '/github/callback' || ends.disposed) return;
    const timer = setTimeout(() => window.close(), CLOSE_MS);
    ends.defer(() => clearTimeout(timer));
  };
  contents.on('committed', ({ url: reached, mainFrame }) => mainFrame && look(reached));
  ends.defer(
    session.onRequest([CALLBACK], (request) => {
      if (request.contents === window.contents && request.mainFrame) look(request.url);
      return undefined;
    }),
  );
  await loads.get(contents);
}

function firstLoad(page: Contents): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  promise.catch(() => {}); // avoids an unhandled rejection if nobody awaits the load
  page.once('finished-load', resolve);
  page.on('failed-load', ({ mainFrame, code, description }) => {
    if (mainFrame && code !== ABORTED) reject(new Error(`github:open-login-window: ${description}`));
  });
  page.once('destroyed', () => reject(new Error('github:open-login-window: the window was closed')));
  return promise;
}
