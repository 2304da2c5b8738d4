/** The service's sign-in cookie, its companion for embedded pages, and the addresses that can sign someone in. */
import type { Cookie, CookieToSet, Cookies, Session } from '../../platform/index.ts';
import type { Settings } from '../../shared/settings.ts';

const AUTH_PATHS = ['/oauth', '/auth/magic-link/verify', '/auth/set-password'];

/** The normalized address if it is one of the service's own sign-in pages. */
export function quibAuthUrl(raw: string | null | undefined, settings: Settings): string | null {
  const url = raw ? URL.parse(raw) : null;
  if (!url || url.protocol !== 'https:' || url.host !== new URL(settings.serviceOrigin).host) return null;
  return AUTH_PATHS.includes(url.pathname) ? url.href : null;
}

/** The sign-in page for people who have no account here yet. */
export const signInUrl = ({ serviceOrigin }: Settings): string =>
  `${serviceOrigin}/oauth?origin=${encodeURIComponent(serviceOrigin)}`;

/** The session's bearer token, or "" when nobody is signed in. */
export async function readAuthToken(cookies: Cookies, settings: Settings): Promise<string> {
  return (await readAuthCookie(cookies, settings))?.value ?? '';
}

export async function readAuthCookie(cookies: Cookies, settings: Settings): Promise<Cookie | undefined> {
  const found = await cookies.get({ url: settings.serviceOrigin, name: settings.authCookie });
  return found.find((cookie) => isAuthCookie(cookie, settings));
}

export function isAuthCookie(cookie: Pick<Cookie, 'name' | 'domain'>, settings: Settings): boolean {
  return cookie.name === settings.authCookie && domainOf(cookie) === new URL(settings.serviceOrigin).hostname;
}

export type CompanionAction = { action: 'none' } | { action: 'remove' } | { action: 'set'; details: CookieToSet };

export function companionAction(
  auth: Pick<Cookie, 'value' | 'expirationDate'> | undefined,
  companion: Pick<Cookie, 'value'> | undefined,
  settings: Settings,
): CompanionAction {
  if (!auth?.value) return { action: companion ? 'remove' : 'none' };
  if (companion?.value === auth.value) return { action: 'none' };
  const details: CookieToSet = {
    url: settings.serviceOrigin,
    name: settings.ssoCookie,
    value: auth.value,
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'no_restriction',
  };
  if (auth.expirationDate !== undefined) details.expirationDate = auth.expirationDate;
  return { action: 'set', details };
}

const armed = new WeakSet<Cookies>();

/** Keeps the companion cookie in step with this session's sign-in cookie, now and after each change. */
export function armQuibSsoCompanion(session: Session, settings: Settings): void {
  const { cookies } = session;
  if (armed.has(cookies)) return;
  armed.add(cookies);
  void cookies.look();
  void syncQuibSsoCompanion(cookies, settings);
  cookies.on('changed', ({ cookie, cause }) => {
    if (cause !== 'overwrite' && isAuthCookie(cookie, settings)) void syncQuibSsoCompanion(cookies, settings);
  });
}

export async function syncQuibSsoCompanion(cookies: Cookies, settings: Settings): Promise<void> {
  try {
    const url = settings.serviceOrigin;
    const auth = await readAuthCookie(cookies, settings);
    const [companion] = await cookies.get({ url, name: settings.ssoCookie });
    const todo = companionAction(auth, companion, settings);
    if (todo.action === 'set') await cookies.set(todo.details);
    else if (todo.action === 'remove') await cookies.remove(url, settings.ssoCookie);
  } catch {
    // Retried when the sign-in cookie next changes.
  }
}

const domainOf = (cookie: Pick<Cookie, 'domain'>) => cookie.domain.replace(/^\./, '').toLowerCase();
