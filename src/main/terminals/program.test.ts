import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, expect, test, vi } from 'vitest';
import { isMissing, type Program, startProgram } from './program.ts';

const started: Program[] = [];
afterEach(async () => {
  await Promise.all(started.splice(0).map((program) => program.hangUp()));
});

async function start(command: string, args: string[] = []) {
  const heard = { text: '' };
  const program = await startProgram({
    label: 'test',
    command,
    args,
    cwd: tmpdir(),
    env: { PATH: process.env.PATH ?? '', PS1: '$ ' },
    size: { columns: 100, rows: 30 },
    hear: (text) => {
      heard.text += text;
    },
  });
  if (isMissing(program)) throw new Error(program.reason);
  started.push(program);
  const hears = (pattern: RegExp) =>
    vi.waitFor(
      () => {
        const found = pattern.exec(heard.text);
        if (!found) throw new Error(`not heard: ${heard.text.slice(-200)}`);
        return found;
      },
      { timeout: 20_000 },
    );
  return { program, heard, hears };
}
const runs = (pid: string | undefined) => existsSync(`/proc/${pid}`);

test('a program gets the right terminal size, and its exit code follows shell conventions', async () => {
  const { program, hears } = await start('bash', ['--norc', '-i']);
  program.write('stty size\r');
  await hears(/30 100/);
  program.resize({ columns: 71, rows: 20 });
  program.write('stty size\r');
  await hears(/20 71/);
  program.write('kill -9 $$\r');
  expect(await program.exited).toBe(137);
});

test('output pauses until it is displayed, keys still work, and the final output is complete', async () => {
  const { program, heard, hears } = await start('bash', ['--norc', '-i']);
  program.write('yes\r');
  await vi.waitFor(() => expect(heard.text.length).toBeGreaterThan(400_000), { timeout: 20_000 });
  program.write('\x03');
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(heard.text.length).toBeLessThan(2_000_000);
  program.forget();
  program.write('echo $((6*7)) again\r');
  await hears(/42 again/);
  const long = await start('bash', ['-c', 'head -c 401000 /dev/zero | tr "\\0" x; sleep 0.3; echo the end']);
  expect(await long.program.exited).toBe(0);
  expect(long.heard.text.endsWith('the end\r\n')).toBe(true);
});

test.each([
  ['handles', ''],
  ['ignores', "trap '' HUP; "],
])('a shell that %s the hangup signal ends with its jobs, except "nohup" ones', async (_, first) => {
  const { program, hears } = await start('bash', ['--norc', '-i']);
  // A job started after the trap would also ignore the signal.
  program.write(`sleep 1001 & job=$!; nohup sleep 1002 >/dev/null 2>&1 & ${first}echo pids $job $! $$.\r`);
  const [, job, kept, shell] = await hears(/pids (\d+) (\d+) (\d+)\./);
  // "nohup" turns into its program once it ignores the signal.
  await vi.waitFor(() => expect(readFileSync(`/proc/${kept}/comm`, 'utf8')).toBe('sleep\n'), { timeout: 10_000 });
  try {
    await program.hangUp();
    await program.exited;
    await vi.waitFor(() => expect([job, shell].map(runs)).toEqual([false, false]), { timeout: 10_000 });
    expect(runs(kept)).toBe(true);
  } finally {
    process.kill(Number(kept), 'SIGKILL');
  }
});

test('a shell that ignores the hangup signal ends with its jobs, except "nohup" ones, even when this process is killed', async () => {
  const line =
    "sleep 1001 & job=$!; nohup sleep 1002 >/dev/null 2>&1 & trap '' HUP; sleep 0.5; echo pids $job $! $$.; wait";
  const us = spawn(process.execPath, [
    '--input-type=module',
    '-e',
    `const { startProgram } = await import(${JSON.stringify(join(import.meta.dirname, 'program.ts'))});
     const hear = (text) => text.includes('pids') && process.stdout.write(text, () => process.kill(process.pid, 'SIGKILL'));
     const size = { columns: 100, rows: 30 };
     await startProgram({ label: 'x', command: 'bash', args: ['-c', ${JSON.stringify(line)}], cwd: '/', env: process.env, size, hear });`,
  ]);
  const [, job, kept, shell] = /pids (\d+) (\d+) (\d+)\./.exec(await text(us.stdout))!;
  try {
    await vi.waitFor(() => expect([job, shell].map(runs)).toEqual([false, false]), { timeout: 20_000 });
    expect(runs(kept)).toBe(true);
  } finally {
    process.kill(Number(kept), 'SIGKILL');
  }
});

test('a missing program is reported in one clear sentence', async () => {
  await expect(start('no-such-program')).rejects.toThrow(
    'The program "no-such-program" was not found on this computer.',
  );
  await expect(start('/etc/passwd')).rejects.toThrow('"/etc/passwd" is not a program.');
});
