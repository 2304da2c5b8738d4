import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { CapabilityGate } from './capability-gate.ts';
import { GrantStore } from './grant-store.ts';
import { WorkerManager } from './worker-manager.ts';
import { WorkersAdapter } from './workers.ts';

const notes = 'https://notes.quibnet.test';
const tasks = 'https://tasks.quibnet.test';

function adapterWith({ hosted = true } = {}) {
  const baseDir = mkdtempSync(join(tmpdir(), 'workers-'));
  const file = join(baseDir, 'boot-workers.json');
  const store = new GrantStore();
  store.grant(notes, { workers: { boot: true } });
  store.grant(tasks, { workers: true });
  const open = new Map<string, string>();
  let last = 0;
  const start = () => {
    const setBackgroundEnabled = vi.fn();
    const host = {
      async spawn(_origin: string, url: string) {
        const id = `w${++last}`;
        open.set(id, url);
        return { id, close: () => void open.delete(id) };
      },
    };
    const manager = new WorkerManager(new CapabilityGate({ store, baseDir, bundledBinaries: [] }), host);
    return {
      setBackgroundEnabled,
      workers: new WorkersAdapter({ manager: hosted ? manager : null, setBackgroundEnabled, file }),
    };
  };
  return { ...start(), start, open, file, entries: () => JSON.parse(readFileSync(file, 'utf8')) };
}

test('workers belong to their site, and those that start with the computer are restored', async () => {
  const { workers, start, open, entries, setBackgroundEnabled } = adapterWith();
  const { id } = await workers.register(tasks, '@evil.test/work');
  expect(open.get(id)).toBe(`${tasks}/@evil.test/work`);
  await expect(workers.register(tasks, '/work', true)).rejects.toThrow(/^PermissionDenied: /);
  workers.unregister(notes, id);
  expect([workers.list(tasks), workers.list(notes)]).toEqual([[id], []]);
  expect(setBackgroundEnabled).not.toHaveBeenCalled();

  await workers.register(notes, 'mail', true);
  await workers.register(notes, 'mail', true);
  expect(entries()).toEqual([{ origin: notes, path: 'mail' }]);
  open.clear();
  const next = start();
  await next.workers.rehydrate();
  expect(next.setBackgroundEnabled).toHaveBeenCalledWith(true);
  expect([...open.values()]).toEqual([`${notes}/mail`]);
  next.workers.unregister(notes, next.workers.list(notes)[0]!);
  expect([entries(), open.size]).toEqual([[], 0]);
});

test('without a host there are no workers, and the file is left unchanged', async () => {
  const { workers, file, setBackgroundEnabled } = adapterWith({ hosted: false });
  await expect(workers.register(notes, 'mail', true)).rejects.toMatchObject({
    message: 'NativeUnavailable: workers',
    code: 'unavailable',
  });
  expect([workers.list(notes), existsSync(file)]).toEqual([[], false]);
  writeFileSync(file, JSON.stringify([{ origin: notes, path: 'mail' }, 7, { origin: 1, path: 'x' }]));
  await workers.rehydrate();
  expect(setBackgroundEnabled).toHaveBeenCalledWith(true);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toHaveLength(3);
});
