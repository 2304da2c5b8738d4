/** The page that a login is filled into or read from. It has to be the same page before and after every wait. */
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, isPageGone, OWN_WORLD } from '../../platform/index.ts';
import type { LoginAnswer, LoginOrder } from '../../shared/page-logins.ts';
import type { VaultAccess } from '../passwords/index.ts';
import type { Asked } from '../shell/index.ts';

export type LoginPage = { guest: Contents; origin: string };

export const UNAUTHORIZED = { ok: false, error: 'unauthorized' } as const;
export const NAVIGATED = { ok: false, error: 'navigation-changed' } as const;

/** Null when `id` is not a page in this window, or the page has no TLS. */
export function loginPage({ context }: VaultAccess, id: unknown): LoginPage | null {
  const guest = context.ownedGuest(id, 'passwords');
  const origin = guest && secureOrigin(guest.url);
  return guest && origin ? { guest, origin } : null;
}

export const secureOrigin = (address: string): string | null => {
  const url = URL.parse(address);
  return url?.protocol === 'https:' ? url.origin : null;
};

/** Why the operation must stop, or null: the window closed, its account changed, or the page navigated away. */
export function change(access: VaultAccess, { guest, origin }: LoginPage) {
  if (!access.holds()) return UNAUTHORIZED;
  return guest.destroyed || secureOrigin(guest.url) !== origin ? NAVIGATED : null;
}

/** For questions that leave the page usable: the question closes when the page goes to another site. */
export function besidePage({ guest, origin }: LoginPage): Asked & Disposable {
  const left = new AbortController();
  const leave = () => left.abort();
  const stops = [
    guest.on('destroyed', leave),
    guest.on('committed', ({ url, mainFrame }) => mainFrame && secureOrigin(url) !== origin && leave()),
  ];
  return {
    manner: 'beside',
    signal: left.signal,
    [Symbol.dispose]() {
      for (const stop of stops) stop();
    },
  };
}

const TRIES = 6;
const PAUSE_MS = 200;

type Plain<Order> = Order extends LoginOrder ? Omit<Order, 'origin'> : never;

/**
 * Null when the page has no such fields. Pages may render them late, so `patient` looks for about a second. The script checks the page's
 * origin itself, since the page may navigate before it runs.
 */
export async function inPage<Order extends Plain<LoginOrder>>(
  access: VaultAccess,
  page: LoginPage,
  order: Order,
  { patient = false } = {},
): Promise<
  { found: LoginAnswer<Extract<LoginOrder, { do: Order['do'] }>> | null } | typeof UNAUTHORIZED | typeof NAVIGATED
> {
  for (let tries = 1; ; tries++) {
    const before = change(access, page);
    if (before) return before;
    const found = await page.guest
      .call('login-page', [{ ...order, origin: page.origin } as LoginOrder], {
        world: OWN_WORLD,
        gesture: order.do !== 'find',
      })
      .catch((error) => {
        if (!isPageGone(error)) throw error;
        return null;
      });
    const after = change(access, page);
    if (after) return after;
    if (found || !patient || tries === TRIES) return { found: found as never };
    await delay(PAUSE_MS);
  }
}
