import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { openTab, until } from './harness/page.ts';

/** What the system reports about a process: CPU time in seconds and memory in megabytes. */
function usage(pid: number): { time: number; memory: number } | null {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ');
    const status = readFileSync(`/proc/${pid}/status`, 'utf8');
    if (stat[0] === 'Z') return null;
    return {
      time: (Number(stat[11]) + Number(stat[12])) / 100,
      memory: Number(/^VmRSS:\s+(\d+)/m.exec(status)?.[1]) / 1024,
    };
  } catch {
    return null; // it has ended
  }
}

test('the task manager matches the system\'s figures, and "Sleep" ends the right hung page', async () => {
  await using app = await startApp({ args: ['--url=https://beta.test/page?title=Busy'] });
  const frame = await app.window();
  const busy = await app.tab('title=Busy');
  await busy.click('h1'); // from now on it may have unsaved input
  await openTab(frame, 'alpha.test/page?title=Calm');
  const other = await app.tab('title=Calm');
  await busy.run('globalThis.kept = new Uint8Array(2e8).fill(1); 0'); // tells it apart from the other one
  void busy.run('setTimeout(() => { for (;;); })').catch(() => {});
  const pid = (await until(async () => {
    const times = () => new Map(app.processes().map((one) => [one, usage(one)?.time ?? 0]));
    const before = times();
    await delay(1000);
    const taken = [...times()].map(([one, time]) => [one, time - (before.get(one) ?? time)] as const);
    const all = taken.reduce((sum, [, time]) => sum + time, 0);
    return taken.find(([, time]) => time > all * 0.8)?.[0]; // on a busy machine, other processes take a while to settle
  }, 'the process of the page that hangs')) as number;

  await frame.press('Control+Shift+Escape');
  const cells = `[...[...document.querySelectorAll('.tasks tbody tr')].find((row) => row.innerText.includes('Busy')).cells]`;
  await frame.until(`${cells}.length`);
  await other.run('setTimeout(() => { for (;;); })');
  const shown = () => frame.run<number[]>(`${cells}.slice(1, 3).map((cell) => parseFloat(cell.innerText) || 0)`);
  await frame.until(`parseFloat(${cells}[1].innerText) > 5`);
  await expect
    .poll(
      async () => {
        const [start, from] = [usage(pid)!.time, performance.now()];
        const figures: number[] = [];
        while (performance.now() - from < 4500) {
          await delay(300);
          figures.push((await shown())[0]!);
        }
        const real = ((usage(pid)!.time - start) / (performance.now() - from)) * 100_000;
        const average = figures.reduce((sum, one) => sum + one, 0) / figures.length;
        const memory = (await shown())[1]! / usage(pid)!.memory;
        return Math.max(Math.abs(average / real - 1), Math.abs(memory - 1));
      },
      { timeout: 60_000 },
    )
    .toBeLessThan(0.1);
  if (process.env.PICTURES) await frame.screenshot(`${process.env.PICTURES}/tasks.png`);
  await frame.run(`${cells}.at(-1).querySelector('button').click()`);
  await expect.poll(() => usage(pid), { timeout: 20_000 }).toBeNull();
  await frame.until(`${cells}[0].innerText.includes('asleep')`);
}, 200_000);
