/** The catalogue of web apps, icons from other sites, and clearing what one site has stored. */
import { OWN_WORLD, type Session } from '../../platform/index.ts';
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

/**
 * How many icons are cached. Each is requested once for its own site and once for all others, whatever the result. Over a long day, the
 * oldest are dropped.
 */
const KEPT_ICONS = 1000;
const icons = new Map<string, Promise<string | null>>();

function fetchIcon(url: string, site: string, trust: Trust, session: Session): Promise<string | null> {
  const { origin } = new URL(url);
  const isOwn = URL.parse(site)?.origin === origin;
  const key = `${isOwn} ${url}`;
  const known = icons.get(key);
  if (known) return known;
  const icon = httpForPage(url, site, trust, { timeoutMs: TIMEOUT_MS, maxBytes: MAX_ICON_BYTES })
    .then(({ ok, headers, body }) => {
      const type = (headers['content-type'] ?? '').split(';')[0]!.trim();
      return ok && /^image\//i.test(type) && body.length > 0 ? `data:${type};base64,${body.toString('base64')}` : null;
    })
    .catch(() => (isOwn ? fromPage(url, origin, session) : null));
  icons.set(key, icon);
  if (icons.size > KEPT_ICONS) icons.delete(icons.keys().next().value!);
  return icon;
}

/** Only the engine knows the authorities that the user's company has set up, and the certificates that the user accepts. */
async function fromPage(url: string, origin: string, session: Session): Promise<string | null> {
  const page = session.contents().find((one) => one.kind === 'guest' && URL.parse(one.url)?.origin === origin);
  return (await page?.call('own-icon', [url, MAX_ICON_BYTES], { world: OWN_WORLD }).catch(() => null)) ?? null;
}
