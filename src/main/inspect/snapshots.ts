/** What is kept of how a page performs. */
import { type Contents, OWN_WORLD } from '../../platform/index.ts';

export type PageSnapshot = Awaited<ReturnType<typeof lastSnapshot>>;

/** Null if the page has not frozen since the last call. */
export async function slowSnapshot(page: Contents): Promise<PageSnapshot | null> {
  const { standstills } = await page.call('page-pace', [false], { world: OWN_WORLD });
  return standstills.length > 0 ? snapshot(page, 'long-task') : null;
}

export const lastSnapshot = (page: Contents) => snapshot(page, 'unload');

async function snapshot(page: Contents, trigger: string) {
  const pace = await page.call('page-pace', [true], { world: OWN_WORLD });
  const { url, heapUsedMb, heapTotalMb, longTaskCount, domNodeCount, lcpMs, fcpMs, cls, loadMs } = pace;
  return {
    trigger,
    source: 'vantle-webview',
    url,
    heapUsedMb,
    heapTotalMb,
    longTaskCount,
    domNodeCount,
    lcpMs,
    fcpMs,
    cls,
    startup: { totalMs: loadMs ?? 0, longTaskCount },
  };
}
