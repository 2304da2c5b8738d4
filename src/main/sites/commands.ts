/** The catalogue of web apps, icons from other sites, pictures and prints of pages, and clearing what one site has stored. */
import type { Session, StorageKind } from '../../platform/index.ts';
import type { CommandAnswer } from '../../shared/bridge/vantle-commands.ts';
import type { CatalogSite } from '../../shared/records.ts';
import { http } from '../base/http.ts';
import { ulog } from '../base/ulog.ts';
import { captureTabThumb } from '../dock/index.ts';
import type { Shell, ShellWindowContext } from '../shell/context.ts';
import { encodeScreenshot } from '../pages/screenshot.ts';
import { commandBlock, fields, type Sent } from '../shell/block.ts';

const TIMEOUT_MS = 10_000;
const MAX_ICON_BYTES = 512 * 1024;
const STORAGE_KINDS: readonly StorageKind[] = ['cache', 'localStorage', 'indexedDB', 'serviceWorkers'];

export const siteCommands = commandBlock({
  'sites-catalog': ({ shell }) => sitesCatalog(shell),
  'fetch-icon': (_, { url }) => (typeof url === 'string' && /^https?:\/\//i.test(url) ? fetchIcon(url) : null),
  'clear-site-data': clearSiteData,
  'capture-webview': (context, { tabId, webContentsId }) =>
    captureTabThumb(context, textOf(tabId), context.ownedGuest(webContentsId, 'capture-webview')),
  'remember-thumb': (context, { tabId, webContentsId }) => {
    const id = textOf(tabId);
    const guest = id ? context.ownedGuest(webContentsId, 'remember-thumb') : null;
    return guest ? captureTabThumb(context, id, guest).then(() => null) : null;
  },
  'capture-chat-share': ({ ownedGuest }, { webContentsId }) => {
    const guest = ownedGuest(webContentsId, 'capture-chat-share');
    return guest
      ? guest
          .capture()
          .then(encodeScreenshot)
          .catch(() => null)
      : null;
  },
  'print-webview': ({ ownedGuest }, { webContentsId }) => {
    const guest = ownedGuest(webContentsId, 'print-webview');
    return guest
      ? guest.print().then(
          () => ({ ok: true }),
          () => ({ ok: false }),
        )
      : { ok: false };
  },
});

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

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

/** Each icon is asked for once, whatever comes of it; over a long day the oldest are forgotten. */
const KEPT_ICONS = 1000;
const icons = new Map<string, Promise<string | null>>();

function fetchIcon(url: string): Promise<string | null> {
  const known = icons.get(url);
  if (known) return known;
  const icon = http(url, { timeoutMs: TIMEOUT_MS, maxBytes: MAX_ICON_BYTES })
    .then(({ ok, headers, body }) => {
      const type = (headers['content-type'] ?? '').split(';')[0]!.trim();
      return ok && /^image\//i.test(type) && body.length > 0 ? `data:${type};base64,${body.toString('base64')}` : null;
    })
    .catch(() => null);
  icons.set(url, icon);
  if (icons.size > KEPT_ICONS) icons.delete(icons.keys().next().value!);
  return icon;
}

async function clearSiteData(
  { shell, confirmHere }: ShellWindowContext,
  { domain, subdomains, types }: Sent<'clear-site-data'>,
): Promise<CommandAnswer<'clear-site-data'>> {
  const bare = String(domain ?? '')
    .trim()
    .replace(/^\*/, '')
    .replace(/^\./, '')
    .toLowerCase();
  if (!bare) return { ok: false };
  if (!(await confirmHere('clear-site-data', subdomains === true ? `${bare} and all its subdomains` : bare))) {
    ulog(
      'chrome',
      'clear-site-data declined at the native confirmation',
      { event: 'vantle-destructive-declined', command: 'clear-site-data' },
      'warn',
    );
    return { ok: false, reason: 'cancelled' };
  }
  const asked: unknown[] = Array.isArray(types) ? types : [];
  const session = shell.platform.sessions.default;
  const hosts = await clearCookies(
    session,
    (host) => host === bare || (subdomains === true && host.endsWith(`.${bare}`)),
    asked.includes('cookies'),
  );
  hosts.add(bare);
  const kinds = STORAGE_KINDS.filter((kind) => asked.includes(kind));
  if (kinds.length > 0) {
    const origins = [...hosts].flatMap((host) => [`https://${host}`, `http://${host}`]);
    await session
      .clearStorage({ origins, kinds })
      .catch((error: unknown) =>
        ulog('chrome', '[clear-site-data] clearData failed', { error: String(error) }, 'warn'),
      );
  }
  return { ok: true, hosts: [bare, ...[...hosts].filter((host) => host !== bare)] };
}

/** The hosts that have matching cookies, which are removed only when asked for. */
async function clearCookies(
  { cookies }: Session,
  matches: (host: string) => boolean,
  remove: boolean,
): Promise<Set<string>> {
  const hosts = new Set<string>();
  for (const { domain, path, secure, name } of await cookies.get({}).catch(() => [])) {
    const host = domain.replace(/^\./, '').toLowerCase();
    if (!matches(host)) continue;
    hosts.add(host);
    if (remove) await cookies.remove(`${secure ? 'https' : 'http'}://${host}${path || '/'}`, name).catch(() => {});
  }
  return hosts;
}
