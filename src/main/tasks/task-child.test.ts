/** The real program in processes of its own, over both roads. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { build } from 'vite';
import { startChild } from '../base/children.ts';
import { forkTaskChild, spawnSandboxedTaskChild, type TaskChild, type TaskChildOptions } from './task-child.ts';
import { TaskManager } from './task-manager.ts';

const folder = mkdtempSync(join(tmpdir(), 'task-child-'));
const entry = join(folder, 'task.mjs');
const options = (seen: Record<string, string | undefined>[] = []): TaskChildOptions => ({
  runnerPath: join(folder, 'task-runner.cjs'),
  env: { SECRET: 'word' },
  async start([command = '', ...args], how) {
    seen.push(how.env ?? {});
    return startChild(command, args, { label: 'test', ...how });
  },
});
const roads: Record<string, (record: Parameters<typeof forkTaskChild>[0]) => Promise<TaskChild>> = {
  channel: (record) => forkTaskChild(record, options()),
  socket: (record) => spawnSandboxedTaskChild(record, { ...options(), nodePath: process.execPath }),
};

beforeAll(async () => {
  await build({
    configFile: false,
    logLevel: 'silent',
    ssr: { noExternal: true },
    build: {
      ssr: join(import.meta.dirname, 'task-runner.program.ts'),
      outDir: folder,
      rollupOptions: { output: { format: 'cjs', entryFileNames: 'task-runner.cjs' } },
    },
  });
  writeFileSync(
    entry,
    `await new Promise((resolve) => setTimeout(resolve, 50));
    defineTask({ onCall: {
      echo: (text) => [text, quibTask.params, process.env.SECRET, process.env.QUIB_TASK_TOKEN ?? null],
      ask: (channel) => quibTask.host.invoke(channel),
      fail() { throw new Error('on purpose'); },
      crash() { setTimeout(() => { throw new Error('crashed'); }); },
    } });`,
  );
});
afterAll(() => rmSync(folder, { recursive: true }));

test.each(Object.keys(roads))('over its %s, a task responds, makes calls, fails, and exits', async (road) => {
  const tasks = new TaskManager(roads[road]!, {
    routeNative: async ({ origin }, channel) => `${channel} for ${origin}`,
  });
  const long = 'ä\n'.repeat(200_000);
  const { id } = await tasks.start({ entry, origin: 'here', params: { a: 1 } });
  const call = (method: string, payload?: unknown) => tasks.call({ id, method, payload });
  expect(await call('echo', long)).toEqual([long, { a: 1 }, 'word', null]); // called before the script had loaded
  expect(await call('ask', 'fs.stat')).toBe('fs.stat for here');
  await expect(call('fail')).rejects.toThrow('on purpose');
  await expect(call('none')).rejects.toThrow('unknown task method: none');
  const events: unknown[] = [];
  tasks.listen(id, (_, news) => events.push(news));
  await call('crash');
  await vi.waitFor(() => expect(events).toHaveLength(2), 10_000);
  expect(events).toEqual([
    { event: 'error', data: { message: 'crashed' } },
    { event: 'exit', data: { code: 1, signal: null, intentional: false } },
  ]);
  expect(tasks.enum().tasks[0]!.status).toBe('error');
});

test('a connection without the right token is rejected, and the task still connects', async () => {
  const record = { id: 'a', kind: 'task', label: '', origin: '', status: 'starting', startedAt: 0, entry } as const;
  const seen: Record<string, string | undefined>[] = [];
  const child = await spawnSandboxedTaskChild(record, { ...options(seen), nodePath: process.execPath });
  const heard: unknown[] = [];
  child.onMessage((message) => heard.push(message));
  const stranger = connect(Number(seen[0]!.QUIB_TASK_IPC!.split(':')[1]), '127.0.0.1');
  stranger.write('{"t":"hello","token":"wrong"}\n{"t":"snapshot","snapshot":1}\n');
  await new Promise((resolve) => stranger.on('close', resolve).on('error', () => {}));
  await vi.waitFor(() => expect(heard).toEqual([{ t: 'ready' }]), 10_000);
  const ended = new Promise((resolve) => child.onExit(resolve));
  child.kill();
  await ended;
});

test('starting a missing program fails immediately', async () => {
  const tasks = new TaskManager((record) =>
    spawnSandboxedTaskChild(record, {
      ...options(),
      nodePath: '/none',
      start: async () => startChild('/none', [], { label: 'test' }),
    }),
  );
  await expect(tasks.start({ entry })).rejects.toThrow('ENOENT');
});
