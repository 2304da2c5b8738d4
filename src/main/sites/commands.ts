/** The catalogue of web apps, icons from other sites, and clearing what one site has stored. */
import { OWN_WORLD, type Session } from '../../platform/index.ts';
import { NO_PAGE } from '../../shared/bridge/sites.ts';
import { mayBeIcon } from '../../shared/icon-type.ts';
import type { CatalogSite } from '../../shared/records.ts';
import type { Trust } from '../../shared/settings.ts';
import { http } from '../base/http.ts';
import { httpForPage } from '../base/page-named.ts';
import { type Commands, fields, type Shell } from '../shell/index.ts';
import { clearSiteData, siteToClear } from './clear-site-data.ts';

const TIMEOUT_MS = 10_000;
const MAX_ICON_BYTES = 512 * 1024;

export const siteCommands: Commands = {
  'sites-catalog': ({ shell }) => sitesCatalog(shell),
  'fetch-icon': ({ shell, identity }, { url, site }) =>
    typeof url === 'string' && /^https?:\/\//i.test(url) && URL.canParse(url)
      ? fetchIcon(url, typeof site === 'string' ? site : '', shell.settings, identity.session)
      : null,
  'clear-site-data': {
    question(_, sent) {
      const site = siteToClear(sent);
      return site
        ? { names: site.wide ? `${site.bare} and all its subdomains` : site.bare }
        : { answer: { ok: false } };
    },
    confirmed: clearSiteData,
  },
};

async function sitesCatalog({ settings }: Shell): Promise<CatalogSite[]> {
  try {
    const reply = await http(`${settings.serviceOrigin}/v1/appstore/list`, { timeoutMs: TIMEOUT_MS });
    const { apps } = fields(reply.ok ? reply.json() : null);
    const text = (value: unknown) => (value === undefined || value === null ? '' : String(value));
    return (Array.isArray(apps) ? apps : [])
      .map(fields)
      .map(({ appId, title, icon, url }) => ({
        appId: text(appId),
        title: text(title),
        icon: text(icon),
        url: text(url),
      }))
      .filter(({ url, title }) => url && title);
  } catch {
    return [];
  }
}

type Icon = string | typeof NO_PAGE | null;

/**
 * How many icons are cached. Each is requested once for its own site and once for all others, whatever the result. Over a long day, the
 * oldest are dropped.
 */
const KEPT_ICONS = 1000;
const cached = new WeakMap<Session, Map<string, Promise<Icon>>>();

function fetchIcon(url: string, site: string, trust: Trust, session: Session): Promise<Icon> {
  const { origin } = new URL(url);
  const isOwn = URL.parse(site)?.origin === origin;
  const key = `${isOwn} ${url}`;
  const icons = cached.get(session) ?? new Map<string, Promise<Icon>>();
  cached.set(session, icons);
  const known = icons.get(key);
  if (known) return known;
  const icon = httpForPage(url, site, trust, { timeoutMs: TIMEOUT_MS, maxBytes: MAX_ICON_BYTES })
    .catch(() => null)
    .then((reply) => {
      const type = (reply?.headers['content-type'] ?? '').split(';')[0]!.trim();
      if (reply?.ok && reply.body.length > 0 && mayBeIcon(type))
        return `data:${type};base64,${reply.body.toString('base64')}`;
      return isOwn && reply?.status !== 404 ? fromPage(url, origin, session) : null;
    });
  icons.set(key, icon);
  void icon.then((answer) => answer === NO_PAGE && icons.delete(key)); // it is requested again once there is a page
  if (icons.size > KEPT_ICONS) icons.delete(icons.keys().next().value!);
  return icon;
}

/**
 * Only the engine knows the authorities that the user's company has set up, the certificates that the user accepts, and where the user is
 * signed in.
 */
async function fromPage(url: string, origin: string, session: Session): Promise<Icon> {
  const page = session.contents().find((one) => one.kind === 'guest' && URL.parse(one.url)?.origin === origin);
  return page ? page.call('own-icon', [url, MAX_ICON_BYTES], { world: OWN_WORLD }).catch(() => null) : NO_PAGE;
}
