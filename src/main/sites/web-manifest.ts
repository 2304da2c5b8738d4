/**
 * What a page says about itself as an app. A script that the page can't reach gathers the facts, and they are judged here, because a
 * page can claim anything: its start address and scope have to be on its own origin, and every text has a limit.
 */
import { type Contents, OWN_WORLD, type Session } from '../../platform/index.ts';
import type { ManifestFacts } from '../../shared/page-scripts.ts';

export type ManifestIcon = { src: string; sizes: string; type: string; purpose: string };

export type NormalizedManifest = {
  /**
   * If false, the other values come from the page's own facts or are defaults.
   */
  hasManifest: boolean;
  name: string;
  startUrl: string;
  scope: string;
  display: 'standalone' | 'fullscreen' | 'minimal-ui' | 'browser';
  themeColor: string;
  backgroundColor: string;
  themeColorDark: string;
  backgroundColorDark: string;
  foregroundColor: string;
  foregroundColorDark: string;
  icon: string;
  iconSet: ManifestIcon[];
  shortcuts: { name: string; url: string; icon: string }[];
};

export type PageFacts = Omit<ManifestFacts, 'manifest' | 'guessed'> & { pageUrl: string };

const MAX_TEXT = 200;
const MAX_ADDRESS = 4096;
const MAX_LIST = 50;
const DISPLAYS = ['standalone', 'fullscreen', 'minimal-ui'] as const;

/** Null if it isn't a web page, or if it navigated meanwhile. */
export async function readWebManifest(page: Contents): Promise<NormalizedManifest | null> {
  // The address from before the call is used throughout, as page.url can change during the await.
  const address = page.url;
  if (!/^https?:/i.test(address)) return null;
  const { origin } = new URL(address);
  // Kept for each session separately, so what one session learned about an origin doesn't affect
  // another.
  const without = knownWithout.get(page.session) ?? new Set();
  knownWithout.set(page.session, without);
  try {
    // Passes false once the origin is known to have no manifest at the usual address.
    const asked = await page.call('web-manifest', [!without.has(origin)], { world: OWN_WORLD });
    const { manifest, guessed, ...facts } = asked;
    // A call that throws skips this line, so a failure isn't remembered as a missing manifest.
    if (guessed && !manifest) without.add(origin);
    return normalizeManifest(manifest, { ...facts, pageUrl: address });
  } catch {
    return null;
  }
}

export function normalizeManifest(raw: unknown, page: PageFacts): NormalizedManifest {
  const manifest = record(raw);
  // Addresses in a manifest are relative to the manifest itself. Without one, the page's address
  // serves as the base.
  const base = page.manifestUrl || page.pageUrl;
  const { origin, host } = new URL(page.pageUrl);
  // Gives an empty string for another origin, so that the || after it moves on to the fallback.
  const own = (address: string) => (URL.parse(address)?.origin === origin ? address : '');

  const startUrl = own(resolve(manifest.start_url || page.pageUrl, base)) || page.pageUrl;
  const display = text(manifest.display).toLowerCase();
  const iconSet = list(manifest.icons)
    .map((icon) => ({
      src: resolve(icon.src, base),
      sizes: text(icon.sizes),
      type: text(icon.type),
      purpose: text(icon.purpose),
    }))
    .filter(({ src }) => src);
  const fallback = resolve(page.appleTouchIconHref, base) || resolve(page.faviconHref, base);
  // The page's icons count only if the manifest has no usable one. The touch icon is preferred to
  // the favicon.
  if (iconSet.length === 0 && fallback) iconSet.push({ src: fallback, sizes: '', type: '', purpose: '' });
  return {
    hasManifest: typeof raw === 'object' && raw !== null,
    name: text(manifest.name) || text(manifest.short_name) || text(page.pageTitle) || host || 'App',
    startUrl,
    scope: own(resolve(manifest.scope, base)) || folderOf(startUrl),
    display: DISPLAYS.find((known) => known === display) ?? 'browser',
    themeColor: text(manifest.theme_color) || text(page.pageThemeColor),
    backgroundColor: text(manifest.background_color),
    themeColorDark: text(manifest.theme_color_dark),
    backgroundColorDark: text(manifest.background_color_dark),
    foregroundColor: text(manifest.foreground_color),
    foregroundColorDark: text(manifest.foreground_color_dark),
    icon: bestIcon(iconSet),
    iconSet,
    shortcuts: list(manifest.shortcuts)
      .map((entry) => ({
        name: text(entry.name) || text(entry.short_name),
        url: own(resolve(entry.url, base)),
        icon: resolve(list(entry.icons)[0]?.src, base),
      }))
      .filter(({ name, url }) => name && url),
  };
}

/** Sites without a manifest at the usual address, so that it isn't requested on every load. */
const knownWithout = new WeakMap<Session, Set<string>>();

/** The largest icon. If two have the same size, the plain one wins over the maskable one. */
function bestIcon(icons: ManifestIcon[]): string {
  // Starts with the last icon at -1. A maskable icon without a size also scores -1 and can't
  // replace it, so a list of such icons gives its last one. An empty list gives an empty string.
  let best = { score: -1, src: icons.at(-1)?.src ?? '' };
  for (const { src, sizes, purpose } of icons) {
    const score = sizeOf(sizes) - (/\bmaskable\b/.test(purpose) ? 1 : 0);
    if (score > best.score) best = { score, src };
  }
  return best.src;
}

function sizeOf(sizes: string): number {
  // An icon for any size beats every icon with a stated one.
  if (/\bany\b/.test(sizes)) return Number.MAX_SAFE_INTEGER;
  // Takes the largest number among all widths and heights: '48x48 192x96' gives 192. Text without
  // a valid size gives 0.
  return Math.max(
    0,
    ...sizes.split(/\s+/).flatMap((token) => /^(\d+)x(\d+)$/i.exec(token)?.slice(1).map(Number) ?? []),
  );
}

const record = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
/**
 * Cuts the list before converting it, so invalid entries use up places too. An entry such as 7
 * becomes an empty object, which the callers' filters then drop for lack of an address or name.
 */
const list = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.slice(0, MAX_LIST).map(record) : [];
const text = (value: unknown): string => (typeof value === 'string' ? value.trim().slice(0, MAX_TEXT) : '');

/**
 * Empty text is refused first, as it would otherwise resolve to the base address itself. An
 * address that is too long is dropped, not cut, because a shortened one would lead elsewhere.
 */
function resolve(value: unknown, base: string): string {
  const url = typeof value === 'string' && value ? URL.parse(value, base) : null;
  return url && (url.protocol === 'https:' || url.protocol === 'http:') && url.href.length <= MAX_ADDRESS
    ? url.href
    : '';
}

function folderOf(address: string): string {
  const url = new URL(address);
  return url.origin + url.pathname.slice(0, url.pathname.lastIndexOf('/') + 1);
}
