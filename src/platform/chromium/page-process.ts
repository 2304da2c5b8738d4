/**
 * Finds the operating system's process of a page, which the engine does not name: the page knows the processor time of its
 * process, the engine that of all processes. Where several agree by chance, further questions narrow the choice.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Fields } from './connection.ts';

/** Both clocks count in hundredths, and a moment passes between the two answers. */
const TOLERANCE = 0.025;

type Ask = (method: string, params?: Fields) => Promise<Fields>;

/** A page that has not answered by then is busy, perhaps for ever. */
const LATE_MS = 500;
const LOOK_MS = 250;
/** The processes of all pages that are known, so that the one of a page that says nothing is found among the others. */
const known = new Map<PageProcess, number>();

export class PageProcess {
  #pid = 0;
  #looking: Promise<number> | null = null;

  /** The page may have moved to another process. */
  reset(): void {
    this.#pid = 0;
    this.#looking = null;
    known.delete(this);
  }

  async find(page: Ask, engine: Ask): Promise<number> {
    if (this.#pid) return this.#pid;
    const looking = (this.#looking ??= page('Performance.enable', { timeDomain: 'timeTicks' }).then(() =>
      oneByOne(() => search(page, engine)),
    ));
    const found = looking.then(
      (pid) => {
        if (this.#looking !== looking) return pid; // it has moved on
        this.#looking = null;
        if (pid) known.set(this, pid);
        return (this.#pid = pid);
      },
      (error) => {
        if (this.#looking === looking) this.#looking = null;
        throw error;
      },
    );
    found.catch(() => {}); // it may come when nobody waits any more
    const late = new AbortController();
    const guessed = delay(LATE_MS, null, { signal: late.signal }).then(() => this.#guess(engine));
    guessed.catch(() => {});
    return Promise.race([found, guessed]).finally(() => late.abort());
  }

  /** It keeps a processor busy, so it is the busiest process that is no other page's. */
  async #guess(engine: Ask): Promise<number> {
    const own = known.get(this);
    if (own) return own;
    const [before, after] = [await times(engine), await delay(LOOK_MS).then(() => times(engine))];
    const taken = new Set(known.values());
    const busy = [...after]
      .map(([pid, time]) => ({ pid, used: time - (before.get(pid) ?? time) }))
      .filter(({ used }) => used > LOOK_MS / 1000 / 4)
      .sort((a, b) => b.used - a.used);
    const busiest = busy.find(({ pid }) => !taken.has(pid)) ?? busy[0]; // pages of one site may share theirs
    if (!busiest || !this.#looking) return this.#pid;
    known.set(this, busiest.pid);
    return busiest.pid;
  }
}

async function times(engine: Ask): Promise<Map<number, number>> {
  const { processInfo } = await engine('SystemInfo.getProcessInfo');
  return new Map(
    processInfo.filter(({ type }: Fields) => type === 'renderer').map(({ id, cpuTime }: Fields) => [id, cpuTime]),
  );
}

/** Two searches at once would work alike as well. A page that stops answering must not keep the others waiting. */
let last: Promise<unknown> = Promise.resolve();
function oneByOne(search: () => Promise<number>): Promise<number> {
  const found = last.then(search);
  last = Promise.race([found, last.then(() => delay(4 * LATE_MS))]).catch(() => {});
  return found;
}

async function search(page: Ask, engine: Ask): Promise<number> {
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
