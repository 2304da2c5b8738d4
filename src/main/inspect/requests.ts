/** The questions about one page, by the names that its askers use. */
import { type Contents, type Cookie, type Inspection, OWN_WORLD } from '../../platform/index.ts';
import { NETWORK_THROTTLE_PRESETS, type SeenCookie, type StorageDump } from '../../shared/inspected.ts';
import { pageZoom } from '../pages/index.ts';
import type { Shell } from '../shell/index.ts';
import { lastSnapshot, slowSnapshot } from './snapshots.ts';

type Asked = {
  page: Contents;
  shell: Shell;
  look<T>(question: (inspection: Inspection) => T | Promise<T>): Promise<T>;
};
type Given = Record<string, unknown>;

const PROFILE_MS = 1000;
const DEPTH = 3;

const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value));
const count = (value: unknown, otherwise: number): number => (Number.isFinite(value) ? (value as number) : otherwise);
const pointed = ({ nodeId, selector }: Given) => ({
  ...(count(nodeId, 0) > 0 && { nodeId: nodeId as number }),
  ...(typeof selector === 'string' && selector && { selector }),
});
const inOurs = { world: OWN_WORLD };

export const REQUESTS: ReadonlyMap<string, (asked: Asked, given: Given) => unknown> = new Map(
  Object.entries<(asked: Asked, given: Given) => unknown>({
    'inspect.eval': ({ look }, { expression, awaitPromise, replMode }) =>
      look((seen) =>
        seen.evaluate(text(expression), { awaitPromise: awaitPromise === true, replMode: replMode === true }),
      ),
    'inspect.expand': ({ look }, { objectId }) => look((seen) => seen.expand(text(objectId))),
    'inspect.console.buffer': ({ look }, { sinceSeq }) =>
      look((seen) => ({ entries: seen.consoleSince(count(sinceSeq, 0)) })),

    'inspect.network.buffer': ({ look }, { sinceTs }) =>
      look((seen) => ({ entries: seen.networkSince(count(sinceTs, 0)) })),
    'inspect.network.reload': ({ page }, { ignoreCache }) => page.reload({ ignoreCache: ignoreCache === true }),
    'inspect.network.setCacheDisabled': ({ look }, { disabled }) =>
      look((seen) => seen.setCacheDisabled(disabled === true)),
    'inspect.setThrottle': ({ look }, { profile }) =>
      look((seen) =>
        seen.setThrottle(
          (Object.hasOwn(NETWORK_THROTTLE_PRESETS, text(profile)) && NETWORK_THROTTLE_PRESETS[text(profile)]) ||
            NETWORK_THROTTLE_PRESETS.online!,
        ),
      ),

    'inspect.dom.capture': ({ look }, { maxDepth, open }) =>
      look((seen) =>
        seen.document(count(maxDepth, DEPTH), Array.isArray(open) ? open.filter((id) => Number.isSafeInteger(id)) : []),
      ),
    'inspect.element': ({ look }, given) => look((seen) => seen.element(pointed(given))),
    'inspect.dom.highlight': ({ look }, given) => look((seen) => seen.highlight(pointed(given).nodeId ?? null)),
    'inspect.picker.set': ({ look }, { enabled }) => look((seen) => seen.pick(enabled === true)),
    'inspect.screenshot': screenshot,

    'inspect.storage': dump,
    'inspect.storage.set': ({ page }, { area, key, value }) => store(page, area, text(key), text(value)),
    'inspect.storage.remove': ({ page }, { area, key }) => store(page, area, text(key), null),

    'inspect.vitals': ({ page }) => page.call('page-pace', [false], inOurs),
    'inspect.profile': ({ look }, { durationMs }) => look((seen) => seen.profile(count(durationMs, PROFILE_MS))),
    'inspect.perfVitals': async ({ page }) => {
      const pace = await page.call('page-pace', [false], inOurs);
      return { ...pace, pendingAnomalies: pace.standstills };
    },
    'inspect.perfSnapshot': ({ page }) => slowSnapshot(page),
    'inspect.perfUnload': ({ page }) => lastSnapshot(page),
  }),
);

async function screenshot({ page, shell, look }: Asked, given: Given) {
  const part = pointed(given);
  const rect = Object.keys(part).length > 0 ? (await look((seen) => seen.element(part))).rect : null;
  const [x, y, width, height] = rect ? [rect.x, rect.y, rect.w, rect.h].map(Math.round) : [0, 0, 0, 0];
  if (rect && !(width! > 0 && height! > 0)) throw new Error('The element has no size on the page.');
  const picture = await page.capture({
    format: 'png',
    ...(rect && { rect: { x: x!, y: y!, width: width!, height: height! } }),
  });
  return {
    base64: Buffer.from(await picture.toPng()).toString('base64'),
    width: picture.width,
    height: picture.height,
    dpr: pageZoom(shell) || 1,
    format: 'png',
  };
}

async function dump({ page }: Asked): Promise<StorageDump> {
  const stored = await page.call('page-storage', [null], inOurs);
  const cookies = /^https?:/.test(page.url) ? await page.session.cookies.get({ url: page.url }) : [];
  return { ...stored, cookies: cookies.map(seenCookie) };
}

async function store(page: Contents, area: unknown, key: string, value: string | null): Promise<{ ok: true }> {
  if (area === 'cookies') await storeCookie(page, key, value);
  else if (area === 'local' || area === 'session') await page.call('page-storage', [{ area, key, value }], inOurs);
  else throw new Error(`inspect: unknown storage area ${text(area)}`);
  return { ok: true };
}

/** Changing a cookie keeps everything but its value. */
async function storeCookie({ session: { cookies }, url }: Contents, name: string, value: string | null): Promise<void> {
  if (value === null) return cookies.remove(url, name);
  const [known] = await cookies.get({ url, name });
  const { domain, ...kept } = known ?? { domain: '' };
  await cookies.set({ ...kept, ...(domain.startsWith('.') && { domain }), url, name, value });
}

const SAME_SITE = { strict: 'Strict', lax: 'Lax', no_restriction: 'None' } as const;

function seenCookie({ name, value, domain, path, expirationDate, httpOnly, secure, sameSite }: Cookie): SeenCookie {
  return {
    name,
    value,
    domain,
    path,
    ...(expirationDate && { expires: expirationDate }),
    httpOnly,
    secure,
    ...(sameSite !== 'unspecified' && { sameSite: SAME_SITE[sameSite] }),
  };
}
