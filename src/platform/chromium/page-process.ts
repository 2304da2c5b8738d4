/**
 * Finds the operating system's process of a page, which the engine does not name: the page knows the processor time of its
 * process, the engine that of all processes. Where several agree by chance, further questions narrow the choice.
 */
import type { Fields } from './connection.ts';

/** Both clocks count in hundredths, and a moment passes between the two answers. */
const TOLERANCE = 0.025;

type Ask = (method: string, params?: Fields) => Promise<Fields>;

export class PageProcess {
  #pid = 0;
  #looking: Promise<number> | null = null;

  /** The page may have moved to another process. */
  reset(): void {
    this.#pid = 0;
    this.#looking = null;
  }

  async find(page: Ask, engine: Ask): Promise<number> {
    if (this.#pid) return this.#pid;
    const looking = (this.#looking ??= oneByOne(() => search(page, engine)));
    const pid = await looking.finally(() => {
      if (this.#looking === looking) this.#looking = null;
    });
    return (this.#pid = pid);
  }
}

/** Two searches at once would work alike as well. */
let last: Promise<unknown> = Promise.resolve();
function oneByOne(search: () => Promise<number>): Promise<number> {
  const found = last.then(search);
  last = found.catch(() => {});
  return found;
}

async function search(page: Ask, engine: Ask): Promise<number> {
  await page('Performance.enable', { timeDomain: 'timeTicks' });
  let candidates: number[] | null = null;
  for (let tries = 0; tries < 5; tries++) {
    const [{ metrics }, { processInfo }] = (await Promise.all([
      page('Performance.getMetrics'),
      engine('SystemInfo.getProcessInfo'),
    ])) as [Fields, Fields];
    const time = metrics.find(({ name }: Fields) => name === 'ProcessTime')?.value ?? 0;
    const fitting: number[] = processInfo
      .filter(({ type, cpuTime }: Fields) => type === 'renderer' && Math.abs(cpuTime - time) < TOLERANCE)
      .map(({ id }: Fields) => id);
    const narrowed: number[] = candidates?.filter((id) => fitting.includes(id)) ?? fitting;
    if (narrowed.length) candidates = narrowed;
    if (candidates?.length === 1) break;
    // Idle processes look alike; a moment of work tells this one apart.
    await page('Runtime.evaluate', {
      expression: 'for (const end = performance.now() + 40; performance.now() < end;);',
    });
  }
  void page('Performance.disable');
  return candidates?.[0] ?? 0;
}
