/** Which visited sites count as web apps, remembered per origin, and which icon an app gets. */
import type { PageIcon, PageManifest } from '../../shared/bridge/sites.ts';
import { isInScope } from '../../shared/web-address.ts';
import { settings } from './boot-record.ts';
import { type PageStorage, pageStorage, readJson, writeJson } from './storage.ts';
import { whenLeaving } from './when-leaving.ts';

export type PwaVerdict = { pwa: boolean; startUrl?: string; scope?: string; name?: string; icon?: string };
type Entry = { v: PwaVerdict; t: number; sticky?: boolean; registered?: boolean };

const VERDICTS = 'quib.pwaVerdicts.v1';
const EXCLUSIONS = 'quib.pwaExclusions.v1';
const TTL_MS = 7 * 24 * 3_600_000;
/** Every visited page adds a verdict, so they are written together. */
const SAVE_DELAY_MS = 3000;

export type VerdictCache = ReturnType<typeof createVerdictCache>;

export function createVerdictCache({
  storage = pageStorage(),
  now = Date.now,
}: {
  storage?: PageStorage;
  now?: () => number;
} = {}) {
  const fresh = (entry: Entry) => !!entry.sticky || now() - entry.t < TTL_MS;
  const excluded = new Set(readJson(storage, EXCLUSIONS, isTextList) ?? []);
  const entries = new Map(
    Object.entries(readJson(storage, VERDICTS, isRecord) ?? {}).filter(
      (pair): pair is [string, Entry] => isEntry(pair[1]) && fresh(pair[1]),
    ),
  );
  let waiting: ReturnType<typeof setTimeout> | undefined;
  const save = () => {
    clearTimeout(waiting);
    waiting = undefined;
    // Only web apps are stored. Most sites aren't apps, and report that again on the next visit. A list of them would only reveal where the
    // user has been.
    writeJson(storage, VERDICTS, Object.fromEntries([...entries].filter(([, { v, sticky }]) => v.pwa || sticky)));
  };
  whenLeaving(() => waiting && save());
  const saveExclusions = () => writeJson(storage, EXCLUSIONS, [...excluded]);

  return {
    verdictFor(url: string): PwaVerdict | undefined {
      const origin = originFor(url);
      const entry = entries.get(origin);
      if (entry && !fresh(entry)) {
        entries.delete(origin);
        return undefined;
      }
      return entry?.v;
    },
    recordVerdict(url: string, verdict: PwaVerdict) {
      const origin = originFor(url);
      if (!origin || entries.get(origin)?.sticky) return;
      entries.set(origin, { v: verdict, t: now() });
      waiting ??= setTimeout(save, SAVE_DELAY_MS);
    },
    /** The catalog's verdict on an origin, however old. */
    registeredAppFor(url: string): PwaVerdict | undefined {
      const entry = entries.get(originFor(url));
      return entry?.registered ? entry.v : undefined;
    },
    isExcluded(url: string): boolean {
      const host = URL.parse(url)?.hostname;
      if (!host) return false;
      const { serviceOrigin, searchHosts } = settings();
      return (
        host === new URL(serviceOrigin).hostname ||
        searchHosts.some((search) => host === search || host.endsWith(`.${search}`)) ||
        excluded.has(originFor(url))
      );
    },
    forgetOrigin(url: string) {
      if (entries.delete(originFor(url))) save();
    },
    excludeOrigin(url: string) {
      const origin = originFor(url);
      if (!origin) return;
      excluded.add(origin);
      saveExclusions();
    },
    unexcludeOrigin(url: string) {
      if (excluded.delete(originFor(url))) saveExclusions();
    },
    /** Adds apps that are known without a visit. Their entries never expire; the catalog's take precedence over the dock's. */
    seedRegisteredApps(apps: { url: string; title: string; icon?: string }[], { registered = false } = {}) {
      let changed = false;
      for (const { url, title, icon } of apps) {
        const origin = originFor(url);
        const old = entries.get(origin);
        if (!origin || (old?.sticky && (old.registered || !registered))) continue;
        entries.set(origin, {
          v: { pwa: true, scope: `${origin}/`, startUrl: url, name: title, icon },
          t: now(),
          sticky: true,
          registered,
        });
        changed = true;
      }
      if (changed) save();
    },
  };
}

let shared: VerdictCache | undefined;
export const verdicts = (): VerdictCache => (shared ??= createVerdictCache());

export const isInstallable = (manifest: PageManifest | null | undefined): boolean =>
  !!(manifest?.name && manifest.startUrl && manifest.icon);

export const isRealPwa = (manifest: PageManifest | null | undefined): manifest is PageManifest =>
  isInstallable(manifest) && manifest?.hasManifest === true && manifest.display !== 'browser';

/** The smallest icon that is large enough, or else the largest. */
export function pickIconForDpi(icons: PageIcon[], target: number): string {
  const sized = icons.map((icon) => ({ src: icon.src, size: largestSize(icon.sizes) }));
  const enough = sized.filter(({ size }) => size >= target).sort((a, b) => a.size - b.size);
  return (enough[0] ?? sized.sort((a, b) => b.size - a.size)[0])?.src ?? '';
}

export { isInScope };

function largestSize(sizes = ''): number {
  const tokens = sizes.toLowerCase().split(/\s+/);
  if (tokens.includes('any')) return Number.MAX_SAFE_INTEGER;
  return Math.max(
    0,
    ...tokens.map((token) => /^(\d+)x(\d+)$/.exec(token)).map((size) => (size ? Math.max(+size[1]!, +size[2]!) : 0)),
  );
}

/** The origin of an address; empty for an address that has none. */
function originFor(url: string): string {
  const origin = URL.parse(url)?.origin;
  return !origin || origin === 'null' ? '' : origin;
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');
const isEntry = (value: unknown): value is Entry => isRecord(value) && isRecord(value.v) && typeof value.t === 'number';
