import { type ChildProcess, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { afterEach, expect, test } from 'vitest';
import { ProcessReaper } from './reaper.ts';

const started: ChildProcess[] = [];
afterEach(() => {
  for (const child of started.splice(0)) if (child.pid && alive(child.pid)) process.kill(child.pid, 'SIGKILL');
});

/** Zombie processes still accept signals, so check the state. */
const alive = (pid: number) => {
  try {
    return !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
};

/** A shell that ignores SIGTERM, with a child in the same process group. Resolves with both ids. */
async function stubborn(): Promise<{ leader: ChildProcess; inner: number }> {
  const leader = spawn('sh', ['-c', 'trap "" TERM; sleep 60 & echo $!; wait; wait'], {
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  started.push(leader);
  const inner = await new Promise<number>((resolve) => leader.stdout!.once('data', (text) => resolve(Number(text))));
  return { leader, inner };
}

test('children get time to exit, then the whole process group is killed', async () => {
  const { leader, inner } = await stubborn();
  const reaper = new ProcessReaper();
  const signals: string[] = [];
  reaper.register({
    label: 'stubborn',
    pid: leader.pid!,
    detached: true,
    kill: (signal) => {
      signals.push(signal);
      process.kill(leader.pid!, signal);
    },
  });
  reaper.register({
    label: 'broken',
    detached: false,
    kill: () => {
      throw new Error('no');
    },
  });
  const gone = reaper.register({ label: 'ended', pid: process.pid, detached: false, kill: () => gone() }); // would kill this test
  reaper.onSweep(() => Promise.reject(new Error('no')));
  reaper.onSweep(() => void signals.push('sweep'));
  const sweep = reaper.killAll('SIGTERM', 100);
  expect(reaper.killAll()).toBe(sweep);
  expect([alive(leader.pid!), reaper.isDone()]).toEqual([true, false]);
  await sweep;
  await expect.poll(() => alive(inner)).toBe(false);
  expect(signals).toEqual(['SIGTERM', 'sweep']);
  expect(reaper.isDone()).toBe(true);
});

test('quitting waits for the last child and teardown task, and no longer', async () => {
  const reaper = new ProcessReaper();
  const ended = reaper.register({ label: 'child', detached: false, kill: () => setTimeout(ended, 60) });
  reaper.onSweep(() => new Promise((resolve) => setTimeout(resolve, 90)));
  const before = performance.now();
  await reaper.killAll('SIGTERM', 5000, { early: true });
  expect(performance.now() - before).toBeGreaterThan(85);
  expect(performance.now() - before).toBeLessThan(3000);
});
