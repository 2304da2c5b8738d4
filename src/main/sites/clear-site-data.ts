/** Deletes what one site has stored for the window's identity. */
import type { StorageKind } from '../../platform/index.ts';
import { ownDomainOf } from '../../shared/own-domain.ts';
import { ulog } from '../base/ulog.ts';
import { endPushes } from '../push/index.ts';
import { forgetTabStorage } from '../tab-storage/index.ts';
import { type CommandAnswer, perIdentity, type Sent, type ShellWindowContext } from '../shell/index.ts';

const STORAGE_KINDS: readonly StorageKind[] = ['cache', 'localStorage', 'indexedDB', 'serviceWorkers'];

/** Called with the hosts whose cookies the user has deleted. */
export const cookiesDeleted = perIdentity(() => new Set<(hosts: string[]) => unknown>());

type Asked = Sent<'clear-site-data'>;

/** The site to clear, or null if none is given. */
export function siteToClear({ domain, subdomains }: Asked): { bare: string; hostname: string; wide: boolean } | null {
  const site = URL.parse(
    `http://${String(domain ?? '')
      .trim()
      .replace(/^\*?\.?/, '')}`,
  );
  if (!site?.hostname) return null;
  const { host: bare, hostname } = site;
  return { bare, hostname, wide: subdomains === true && ownDomainOf(hostname) !== null };
}

export async function clearSiteData(
  { shell, identity, contentSession: session }: ShellWindowContext,
  sent: Asked,
): Promise<CommandAnswer<'clear-site-data'>> {
  const site = siteToClear(sent);
  if (!site) return { ok: false };
  const { bare, hostname, wide } = site;
  const { types, origins: visited } = sent;
  const asked: unknown[] = Array.isArray(types) ? types : [];
  const kinds = STORAGE_KINDS.filter((kind) => asked.includes(kind));
  const within = (host: string) => host === hostname || (wide && host.endsWith(`.${hostname}`));
  try {
    // Cookies ignore ports, storage doesn't.
    const hosts = new Set([bare]);
    for (const host of (await session.cookies.get({})).map(hostOf))
      if (host !== hostname && within(host)) hosts.add(host);
    if (asked.includes('cookies')) {
      await session.cookies.clear((cookie) => within(hostOf(cookie)) || isSentTo(hostname, cookie.domain));
      for (const hear of cookiesDeleted.known(identity) ?? []) await hear([hostname]);
    }
    const origins = new Set([...hosts].flatMap((host) => [`https://${host}`, `http://${host}`]));
    if (wide)
      for (const address of Array.isArray(visited) ? visited : []) {
        const url = URL.parse(String(address));
        if (url && /^https?:$/.test(url.protocol) && within(url.hostname)) origins.add(url.origin);
      }
    const isGone = (origin: string) => origins.has(origin) || (wide && within(URL.parse(origin)?.hostname ?? ''));
    if (kinds.includes('localStorage')) forgetTabStorage(shell, identity, isGone);
    if (kinds.length > 0) await session.clearStorage({ origins: [...origins], kinds });
    // The cookies that identified the user to the site are gone, so its pushes would reach nobody.
    if (asked.some((kind) => kind !== 'cache')) endPushes(shell, identity, ({ origin }) => origins.has(origin));
    return { ok: true, hosts: [...hosts] };
  } catch (error) {
    ulog('chrome', '[clear-site-data] clearData failed', { error: String(error) }, 'warn');
    return { ok: false, reason: 'failed' };
  }
}

const hostOf = ({ domain }: { domain: string }): string => domain.replace(/^\./, '').toLowerCase();

/** A cookie of the parent domain also signs the user in to the site. */
const isSentTo = (host: string, domain: string): boolean => domain.startsWith('.') && host.endsWith(domain);
