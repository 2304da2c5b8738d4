import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { type Child, childrenOf, endChildrenOf, startChild } from './children.ts';

/** Zombie processes still accept signals, so check the state. */
const alive = (pid: number) => {
  try {
    return !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
};

async function numbers(child: Child, count: number): Promise<number[]> {
  const found: number[] = [];
  for await (const line of child.stdout!.setEncoding('utf8').iterator({ destroyOnReturn: false })) {
    found.push(...String(line).split('\n').filter(Boolean).map(Number));
    if (found.length >= count) break;
  }
  return found;
}

/** Ignores SIGTERM, and its jobs have process groups of their own, as in a terminal. */
const STUBBORN = 'trap "" TERM; set -m; sleep 60 & echo $!; (sleep 60 & echo $!; wait) & wait; wait; wait';

const AWAY = 'setsid sleep 60 & echo $!; wait';

test('ending a program ends everything it started, even process groups that ignore signals', async () => {
  const child = startChild('bash', ['-c', STUBBORN], { label: 'stubborn', owner: 'test' });
  const inner = await numbers(child, 2);
  expect([childrenOf('test'), inner.map(alive)]).toEqual([[child], [true, true]]);
  expect(() => startChild('true', [], { label: 'more', owner: 'test', mostAtOnce: 1 })).toThrow('more cannot start');
  await endChildrenOf('test', 100);
  expect([alive(child.pid!), ...inner.map(alive)]).toEqual([false, false, false]);
  await expect.poll(() => childrenOf('test')).toEqual([]);
});

test('marked programs are ended even in other sessions', async () => {
  const child = startChild('bash', ['-c', AWAY], { label: 'away', marked: true });
  const [away] = await numbers(child, 1);
  await child.end();
  expect([alive(child.pid!), alive(away!)]).toEqual([false, false]);
});

test('processes that outlive the program that started them are tracked and can be ended', async () => {
  const child = startChild('sh', ['-c', 'sleep 60 >/dev/null 2>&1 & echo $!'], { label: 'leaves', owner: 'left' });
  const [left] = await numbers(child, 1);
  expect((await child.ended).code).toBe(0);
  expect([alive(left!), childrenOf('left')]).toEqual([true, [child]]);
  await child.end();
  expect(alive(left!)).toBe(false);
});

test('a slow reader pauses the program, and no output is lost', async () => {
  const size = 20_000_000;
  const child = startChild('head', ['-c', String(size), '/dev/zero'], { label: 'much' });
  await delay(200);
  expect(alive(child.pid!)).toBe(true);
  expect(child.stdout!.readableLength).toBeLessThan(1_000_000);
  let read = 0;
  for await (const chunk of child.stdout!) read += (chunk as Buffer).length;
  expect([read, (await child.ended).code]).toEqual([size, 0]);

  const quick = startChild('sh', ['-c', 'printf word; exit 3'], { label: 'word' });
  expect((await quick.exited).code).toBe(3);
  expect([String((await quick.stdout!.toArray()).join('')), (await quick.ended).code]).toEqual(['word', 3]);
});

test('a program can be limited in time, aborted, and given an exact environment', async () => {
  const late = startChild('sleep', ['60'], { label: 'late', limitMs: 50 });
  const owner = new AbortController();
  const owned = startChild('sleep', ['60'], { label: 'owned', signal: owner.signal });
  owner.abort();
  expect([(await late.exited).signal, (await owned.exited).signal]).toEqual(['SIGTERM', 'SIGTERM']);
  const missing = await startChild('no-such-program', [], { label: 'missing' }).ended;
  expect([missing.code, missing.error?.message]).toEqual([-2, expect.stringContaining('ENOENT')]);

  const env = { A: '1', HOME: undefined };
  const said = async (replaceEnv: boolean) => {
    const child = startChild('/usr/bin/env', [], { label: 'env', env, replaceEnv });
    return (await child.stdout!.setEncoding('utf8').toArray()).join('').trim().split('\n');
  };
  const laidOver = await said(false);
  expect([laidOver.includes('A=1'), laidOver.some((line) => line.startsWith('HOME='))]).toEqual([true, false]);
  expect(laidOver.length).toBeGreaterThan(1);
  expect(await said(true)).toEqual(['A=1']);
});

test('no child process survives when this process is killed', async () => {
  const children = join(import.meta.dirname, 'children.ts');
  const us = spawn(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `const { startChild } = await import(${JSON.stringify(children)});
       const start = () => startChild('bash', ['-c', ${JSON.stringify(STUBBORN)}], { label: 'x', stdio: ['ignore', 'inherit', 'ignore'] });
       console.log([start().pid, start().pid].join('\\n'));
       startChild('bash', ['-c', ${JSON.stringify(AWAY)}], { label: 'y', marked: true, stdio: ['ignore', 'inherit', 'ignore'] });
       setInterval(() => {}, 1000);`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  );
  const pids: number[] = [];
  for await (const text of us.stdout.setEncoding('utf8')) {
    pids.push(...String(text).split('\n').filter(Boolean).map(Number));
    if (pids.length === 7) break;
  }
  expect(pids.map(alive)).toEqual(Array(7).fill(true));
  us.kill('SIGKILL');
  await expect.poll(() => pids.filter(alive)).toEqual([]);
});

test("a shell connected to pipes does not run the user's interactive startup files", async () => {
  const home = mkdtempSync(join(tmpdir(), 'quib-shell-'));
  writeFileSync(join(home, '.bashrc'), 'echo hello');
  const { PATH } = process.env;
  const child = startChild('bash', ['-c', 'echo $((1 + 1))'], {
    label: 'shell',
    env: { HOME: home, PATH },
    replaceEnv: true,
  });
  expect(await text(child.stdout!)).toBe('2\n');
  rmSync(home, { recursive: true });
});
