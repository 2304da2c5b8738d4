import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Launch, ProfileInUse, takeInstance } from './single-instance.ts';

const module = fileURLToPath(new URL('./single-instance.ts', import.meta.url));
let userData: string;
const children: ChildProcess[] = [];
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'instance-test-'));
});
afterEach(() => {
  for (const child of children.splice(0)) child.kill('SIGKILL');
  rmSync(userData, { recursive: true });
});

/** Another process that takes the lock and then prints "held" or "handed over". */
async function launchOther(...args: string[]): Promise<{ child: ChildProcess; said: string }> {
  const script = `import { takeInstance } from ${JSON.stringify(module)};
    const lock = await takeInstance(${JSON.stringify(userData)}, { args: ${JSON.stringify(args)}, cwd: '/somewhere' });
    console.log(lock ? 'held' : 'handed over');
    if (lock) setInterval(() => {}, 1000);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  children.push(child);
  return {
    child,
    said: await new Promise((resolve) => child.stdout!.once('data', (data) => resolve(String(data).trim()))),
  };
}

test('later launches pass on their arguments, even before anyone listens', async () => {
  const lock = await takeInstance(userData, { args: [], cwd: '/' });
  expect(lock).not.toBeNull();
  expect((await launchOther('https://a.test/?q=ä b')).said).toBe('handed over');
  const launches: Launch[] = [];
  lock!.onLaunch((launch) => launches.push(launch));
  expect((await launchOther('--x', 'zwei\nZeilen')).said).toBe('handed over');
  expect(launches).toEqual([
    { args: ['https://a.test/?q=ä b'], cwd: '/somewhere' },
    { args: ['--x', 'zwei\nZeilen'], cwd: '/somewhere' },
  ]);
  lock!.release();
  expect((await launchOther()).said).toBe('held');
});

test('exactly one of many simultaneous launches keeps running', async () => {
  const said = await Promise.all([1, 2, 3, 4, 5].map(async (name) => (await launchOther(String(name))).said));
  expect(said.toSorted()).toEqual(['handed over', 'handed over', 'handed over', 'handed over', 'held']);
});

test('a crashed process or damaged lock does not block a launch, and a hung process is reported', async () => {
  writeFileSync(join(userData, 'instance.lock'), 'no lock '.repeat(100));
  const crashed = await launchOther();
  crashed.child.kill('SIGKILL');
  const lock = await takeInstance(userData, { args: [], cwd: '/' });
  expect(lock).not.toBeNull();
  lock!.release();

  const hung = await launchOther();
  hung.child.kill('SIGSTOP');
  await expect(takeInstance(userData, { args: [], cwd: '/' }, { patience: 300 })).rejects.toThrow(ProfileInUse);
});

test('a launch while the browser is quitting takes its place', async () => {
  const lock = await takeInstance(userData, { args: [], cwd: '/' });
  const launches: Launch[] = [];
  lock!.onLaunch((launch) => launches.push(launch));
  lock!.refuseLaunches();
  const next = launchOther('https://a.test/');
  await new Promise((resolve) => setTimeout(resolve, 300));
  lock!.release();
  expect([(await next).said, launches]).toEqual(['held', []]);
});
