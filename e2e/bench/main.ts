/**
 * npm run bench [-- ROUNDS [NAME]]: this browser beside the stock engine, on the same machine in the same run and taking turns.
 * Prints medians and their ratio; below 1.05 is noise.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { buildIfNeeded } from '../../scripts/build.ts';
import type { Page } from '../harness/page.ts';
import { type Browser, openOurs, openStock } from './browsers.ts';
import { measureCalls } from './calls.ts';
import { measureDevices } from './devices.ts';
import { openEngineAlone } from './engine-alone.ts';
import { measureTabSwitch } from './tab-switch.ts';

type Measure = {
  name: string;
  unit: string;
  rounds?: number;
  take: (open: () => Promise<Browser>) => Promise<number>;
  /** The browser to compare with instead of the stock engine. */
  other?: () => Promise<Browser>;
  /** False: the sites only speak HTTP/1.1. */
  modern?: boolean;
};

const rounds = Number(process.argv[2] ?? 5);
const LOADED = "location.host && document.readyState === 'complete'";
const CONTROL = 2;
const TICKS = Number(execFileSync('getconf', ['CLK_TCK'], { encoding: 'utf8' }));

const measures: Measure[] = [
  {
    name: 'start to the first painted page',
    unit: 'ms',
    take: firstPaint,
  },
  {
    name: 'start with and without filter lists',
    unit: 'ms',
    take: firstPaint,
    other: () => openOurs({ adblock: false }),
  },
  {
    name: 'start beside the engine alone',
    unit: 'ms',
    take: firstPaint,
    other: openEngineAlone,
  },
  {
    name: 'new tab to its load event',
    unit: 'ms',
    take: async (open) => {
      await using browser = await open();
      await browser.start('/measured?run=0');
      const first = await browser.page('/measured?run=0');
      await first.until(LOADED);
      await browser.settled();
      const times: number[] = [];
      for (let run = 0; run < 8; run++) {
        await delay(300);
        times.push(await openTab(browser, first, run + 1));
      }
      return median(times);
    },
  },
  { name: 'page with 500 subresources', unit: 'ms', take: (open) => largePage(open, 0) },
  // Over HTTP/1.1 the engine fetches six files at a time, and is slower with those whose priority changes while a filter checks them.
  { name: 'page with 500, over HTTP/1.1', unit: 'ms', take: (open) => largePage(open, 0), modern: false },
  { name: 'page with 500, 150 of them ads', unit: 'ms', take: (open) => largePage(open, 150) },
  {
    name: 'memory with 40 tabs',
    unit: 'MB',
    rounds: 2,
    take: (open) => withTabs(open, 40, async (browser) => memory(browser.processes())),
  },
  {
    name: 'idle processor time, 10 tabs',
    unit: 'ms/s',
    rounds: 2,
    take: (open) =>
      withTabs(open, 10, async (browser) => {
        const before = processorTime(browser.processes());
        await delay(10_000);
        return (processorTime(browser.processes()) - before) / 10;
      }),
  },
];

await buildIfNeeded();
console.log(`${''.padEnd(34)}${'ours'.padStart(10)}${'stock'.padStart(10)}${'ratio'.padStart(8)}`);
const wanted = process.argv[3] ?? '';
for (const measure of measures.filter(({ name }) => name.includes(wanted))) {
  const { name, unit, rounds: some = rounds, take, modern, other = () => openStock({ modern }) } = measure;
  const ours: number[] = [];
  const stock: number[] = [];
  for (let round = 0; round < Math.min(some, rounds); round++) {
    ours.push(await take(() => openOurs({ modern })));
    stock.push(await take(other));
  }
  const [one, two] = [median(ours), median(stock)];
  console.log(
    `${name.padEnd(34)}${one.toFixed(0).padStart(10)}${two.toFixed(0).padStart(10)}${(one / two).toFixed(2).padStart(8)}  ${unit}`,
  );
}

if ('tab switch'.includes(wanted)) await measureTabSwitch();
if ('calls of web apps'.includes(wanted)) await measureCalls();
if ('tabs of another device'.includes(wanted)) await measureDevices();

/** Opens a tab the way people open many: Ctrl+click on a link. */
async function openTab({ sites }: Browser, page: Page, run: number): Promise<number> {
  // With ad blocking on there are rules for links, so the page is redrawn for the new address, and the pointer would wait for that.
  await page.run(
    `document.getElementById('next').href = '/measured?run=${run}'; new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))`,
  );
  const loaded = sites.next(`/loaded?run=${run}`);
  return await timed(async () => {
    await page.click('#next', { modifiers: CONTROL });
    await loaded;
  });
}

async function firstPaint(open: () => Promise<Browser>): Promise<number> {
  await using browser = await open();
  await browser.start('/page'); // the first start sets up the profile
  await browser.stop();
  return await timed(async () => {
    const painted = browser.sites.next('/painted');
    await browser.start('/measured?run=0');
    await painted;
  });
}

async function largePage(open: () => Promise<Browser>, ads: number): Promise<number> {
  await using browser = await open();
  await browser.start('/measured?run=0');
  const page = await browser.page('/measured?run=0');
  await page.until(LOADED);
  await browser.settled();
  const times: number[] = [];
  for (let run = 1; run <= 8; run++) {
    await delay(200);
    times.push(
      await timed(async () => {
        const query = `?count=500&ads=${ads}&run=${run}`;
        const loaded = browser.sites.next(`/loaded${query}`);
        const go = () => page.run(`location.href = '/measured${query}'`);
        await go();
        // About once in 400 loads, the stock engine ignores the first address after startup, so we retry.
        const again = setInterval(() => void go().catch(() => {}), 10_000);
        await loaded.finally(() => clearInterval(again));
      }),
    );
  }
  return median(times.slice(3)); // after three loads, both browsers have finished their deferred startup work
}

/** Measures a browser with many tabs that has been idle for a while. */
async function withTabs(
  open: () => Promise<Browser>,
  count: number,
  read: (browser: Browser) => Promise<number>,
): Promise<number> {
  await using browser = await open();
  await browser.start('/measured?run=0');
  const first = await browser.page('/measured?run=0');
  await first.until(LOADED);
  for (let run = 1; run < count; run++) await openTab(browser, first, run);
  await delay(8000);
  return await read(browser);
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Memory of the given processes in megabytes. Shared memory is divided among the processes that use it. */
function memory(pids: number[]): number {
  return (
    pids.reduce((sum, pid) => sum + Number(/^Pss:\s+(\d+)/m.exec(readProcess(pid, 'smaps_rollup'))?.[1] ?? 0), 0) / 1024
  );
}

/** CPU time used so far by the given processes, in milliseconds. */
function processorTime(pids: number[]): number {
  return pids.reduce((sum, pid) => {
    const fields = readProcess(pid, 'stat')
      .replace(/^.*\) /, '')
      .split(' ');
    return sum + ((Number(fields[11] ?? 0) + Number(fields[12] ?? 0)) * 1000) / TICKS;
  }, 0);
}

function readProcess(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8');
  } catch {
    return ''; // the process has exited in the meantime
  }
}

function median(values: number[]): number {
  const sorted = values.toSorted((one, other) => one - other);
  const middle = Math.floor(sorted.length / 2);
  return sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}
