/** How fast a page loaded and how well it responds, from what the engine has recorded since the page began. */
import type { PageScripts } from '../../shared/page-scripts.ts';

/** How long a page must hang before users notice. */
const LONG_MS = 500;
/** The time up to which hangs have been reported. Only visible to our own scripts. */
const world = globalThis as { quibPaceTold?: number };

const run: PageScripts['page-pace'] = (isTold) => {
  const noted = (type: string, more = {}): (PerformanceEntry & { [name: string]: number })[] => {
    const observer = new PerformanceObserver(() => {});
    observer.observe({ type, buffered: true, ...more });
    const entries = observer.takeRecords();
    observer.disconnect();
    return entries as ReturnType<typeof noted>;
  };
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  const tasks = noted('longtask');
  const long = tasks.filter(({ duration, startTime }) => duration >= LONG_MS && startTime > (world.quibPaceTold ?? -1));
  const { memory } = performance as unknown as { memory?: { usedJSHeapSize: number; totalJSHeapSize: number } };
  if (isTold) world.quibPaceTold = performance.now();
  return {
    url: location.href,
    ttfbMs: navigation?.responseStart ?? null,
    loadMs: navigation?.loadEventEnd || null,
    fcpMs: performance.getEntriesByName('first-contentful-paint')[0]?.startTime ?? null,
    lcpMs: noted('largest-contentful-paint').at(-1)?.startTime ?? null,
    cls: noted('layout-shift').reduce((sum, { value = 0, hadRecentInput }) => sum + (hadRecentInput ? 0 : value), 0),
    inpMs: noted('event', { durationThreshold: 16 }).reduce<number | null>(
      (most, { duration, interactionId }) => (interactionId ? Math.max(most ?? 0, duration) : most),
      null,
    ),
    longTaskCount: tasks.length,
    longTasksMs: tasks.reduce((sum, { duration }) => sum + duration, 0),
    standstills: long.map(({ startTime, duration }) => ({ startMs: startTime, durationMs: duration })),
    domNodeCount: document.getElementsByTagName('*').length,
    heapUsedMb: memory ? Math.round(memory.usedJSHeapSize / 104_857.6) / 10 : null,
    heapTotalMb: memory ? Math.round(memory.totalJSHeapSize / 104_857.6) / 10 : null,
  };
};
export default run;
