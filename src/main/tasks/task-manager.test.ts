import { expect, test, vi } from 'vitest';
import type { TaskChild } from './task-child.ts';
import { errorLogOf } from './error-report.ts';
import { parsePsCpu, treeCpuPercent } from './task-cpu-tree.ts';
import { type TaskErrorReport, TaskManager, type TaskManagerOptions } from './task-manager.ts';
import type { FromTask, ToTask } from './wire.ts';

const SITE = 'https://notes.test';
const OTHER = 'https://other.test';
const entry = `${SITE}/task.js`;

function manager(options: TaskManagerOptions = {}) {
  const children: {
    sent: ToTask[];
    say(message: FromTask): void;
    exit(code: number | null, signal?: string): void;
    killed: boolean;
  }[] = [];
  const reports: TaskErrorReport[] = [];
  const spawn = async (): Promise<TaskChild> => {
    const heard: ((message: FromTask) => void)[] = [];
    const ends: ((code: number | null, signal: string | null) => void)[] = [];
    const child = {
      sent: [] as ToTask[],
      killed: false,
      say: (message: FromTask) => heard.forEach((hear) => void hear(message)),
      exit: (code: number | null, signal: string | null = null) => ends.forEach((hear) => void hear(code, signal)),
    };
    children.push(child as (typeof children)[number]);
    return {
      pid: 1,
      send: async (message) => void child.sent.push(message),
      onMessage: (hear) => void heard.push(hear),
      onExit: (hear) => void ends.push(hear),
      kill: () => {
        child.killed = true;
      },
      stderrTail: () => 'last words',
    };
  };
  const tasks = new TaskManager(spawn, { onTaskError: (report) => reports.push(report), ...options });
  return { tasks, children, reports };
}

test('each site can see and use only its own tasks', async () => {
  const { tasks } = manager();
  await tasks.start({ id: 'a', entry }, SITE);
  for (const refused of [
    tasks.start({ id: 'a', entry: `${OTHER}/task.js` }, OTHER),
    tasks.start({ entry }, OTHER),
    tasks.start({ entry: `${SITE}:444/task.js` }, SITE),
    tasks.start({}, SITE),
    tasks.call({ id: 'a', method: 'm' }, OTHER),
  ])
    await expect(refused).rejects.toThrow();
  expect(() => tasks.listen('a', () => {}, OTHER)).toThrow('unknown task: a');
  expect(tasks.stop({ id: 'a' }, OTHER)).toEqual({ stopped: true });
  expect([tasks.enum(OTHER).tasks.length, tasks.enum(SITE).tasks.length, tasks.enum().tasks.length]).toEqual([0, 1, 1]);
});

test("listening to an ID works for any of the site's tasks with that ID, before and after it starts", async () => {
  const { tasks, children } = manager();
  const heard: unknown[] = [];
  const stop = tasks.follow('a', (_, news) => heard.push(news), SITE);
  tasks.follow('a', () => heard.push('of another site'), OTHER);
  for (const data of [1, 2]) {
    await tasks.start({ id: 'a', entry }, SITE);
    children.at(-1)!.say({ t: 'event', event: 'said', data });
  }
  children.at(-1)!.say({ t: 'snapshot', snapshot: 'well' });
  tasks.follow('a', (_, news) => heard.push(news), SITE)();
  stop();
  children.at(-1)!.say({ t: 'event', event: 'said', data: 3 });
  expect(heard).toEqual([
    { event: 'said', data: 1 },
    { event: 'said', data: 2 },
    { event: 'snapshot', data: 'well' },
  ]);
});

test('calls end with a response, a timeout, or the end of the task', async () => {
  vi.useFakeTimers();
  const { tasks, children } = manager();
  await tasks.start({ id: 'a', entry }, SITE);
  const [answered, refused, late, last] = [0, 1, 2, 3].map((payload) => tasks.call({ id: 'a', method: 'm', payload }));
  expect(children[0]!.sent.map((message) => 'id' in message && message.id)).toEqual(['0', '1', '2', '3']);
  children[0]!.say({ t: 'reply', id: '9', ok: true });
  children[0]!.say({ t: 'reply', id: '0', ok: true, result: 'r' });
  children[0]!.say({ t: 'reply', id: '1', ok: false, error: 'no' });
  expect(await answered).toBe('r');
  await expect(refused).rejects.toThrow('no');
  const isLate = expect(late).rejects.toThrow('task.call timed out: m');
  void last!.catch(() => {});
  vi.advanceTimersByTime(30_000);
  await isLate;
  const ending = tasks.call({ id: 'a', method: 'm' });
  tasks.stop({ id: 'a' });
  await expect(ending).rejects.toThrow('task stopped: a');
  await expect(tasks.call({ id: 'a', method: 'm' })).rejects.toThrow('task not running: a');
  vi.useRealTimers();
});

test('an unexpected exit is sent to listeners and reported, but a requested stop is not', async () => {
  const { tasks, children, reports } = manager({ now: () => 5 });
  const heard: unknown[] = [];
  const begin = async (id: string) => {
    await tasks.start({ id, entry, params: { sessionId: 's' } }, SITE);
    tasks.listen(id, (...news) => heard.push(news));
    return children.at(-1)!;
  };
  (await begin('crashed')).exit(null, 'SIGSEGV');
  (await begin('done')).exit(0);
  const stopped = await begin('stopped');
  const again = await begin('stopped');
  expect([stopped.killed, again.killed]).toEqual([true, false]);
  stopped.exit(1);
  expect(tasks.enum().tasks.map(({ id, status }) => [id, status])).toEqual([
    ['crashed', 'error'],
    ['done', 'exited'],
    ['stopped', 'starting'],
  ]);
  const exit = (code: number | null, signal: string | null) => ({
    event: 'exit',
    data: { code, signal, intentional: false },
  });
  expect(heard).toEqual([
    ['task.event:crashed', exit(null, 'SIGSEGV')],
    ['task.event:done', exit(0, null)],
  ]);
  expect(reports).toEqual([
    {
      ...{ id: 'crashed', kind: 'task', origin: SITE, entry, phase: 'exit', uptimeMs: 0, sessionId: 's' },
      ...{ message: 'task exited abnormally (code=null, signal=SIGSEGV)', code: null, signal: 'SIGSEGV' },
      stderrTail: 'last words',
    },
  ]);
  const [told] = errorLogOf(reports[0]!, SITE, 7).entries;
  expect(told).toMatchObject({
    message:
      '[coding-task-host] task task crashed failed: task exited abnormally (code=null, signal=SIGSEGV) ' +
      `(phase=exit code=null signal=SIGSEGV uptimeMs=0 session=s entry=${entry})`,
    url: `${SITE}/?session=s`,
  });
});

test('a task that fails or is stopped while starting leaves nothing behind', async () => {
  const failing = new TaskManager(() => Promise.reject(new Error('no room')));
  await expect(failing.start({ id: 'a', entry }, SITE)).rejects.toThrow('no room');
  expect(failing.enum().tasks).toEqual([]);

  const { tasks, children } = manager();
  const starting = tasks.start({ id: 'a', entry }, SITE);
  tasks.stop({ id: 'a' });
  await expect(starting).rejects.toThrow('task stopped: a');
  expect([children[0]!.killed, tasks.enum().tasks]).toEqual([true, []]);
});

test("a task's load includes all its processes, each counted once", () => {
  const rows = parsePsCpu('PID PPID %CPU\n\n  12 1 3.5\n13 12 0.0\n14 13 50.25\n');
  expect([rows.length, treeCpuPercent(rows, 12)]).toEqual([3, 53.8]);
  expect(treeCpuPercent([...rows, { pid: 12, ppid: 14, cpu: 3.5 }], 12)).toBe(53.8);
});
