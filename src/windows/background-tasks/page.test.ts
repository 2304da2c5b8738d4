// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ShownTask } from './contract.ts';
import markup from './page.html?raw';
import page from './page.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const task = (id: string, origin: string, age: number, more: Partial<ShownTask> = {}): ShownTask => ({
  id,
  kind: 'build',
  label: `Task ${id}`,
  origin,
  status: 'running',
  startedAt: Date.now() - age * 1000,
  ...more,
});

test('tasks are listed under their apps, keep their buttons across updates, and can be stopped', () => {
  document.body.innerHTML = markup;
  const said: unknown[][] = [];
  let hear = (_tasks: ShownTask[]) => {};
  page({
    given: null,
    say: (...words) => void said.push(words),
    on: (_name, listener) => {
      hear = listener;
    },
    close() {},
  });
  const area = document.getElementById('tasks')!;
  const lines = () => [...area.querySelectorAll('h2, .name, .note')].map(({ textContent }) => textContent);
  expect(area.textContent).toBe('Loading…');

  const tasks = [
    task('a', 'https://Notes.test', 59),
    task('b', '', 90, { label: '', status: 'error' }),
    task('c', 'https://Notes.test', 3570),
  ];
  hear(tasks);
  expect(lines()).toEqual([
    'https://notes.test',
    'Task arunning',
    'build · a · 59s',
    'Task crunning',
    'build · c · 1h',
    '(unknown)',
    'builderror',
    'build · b · 2m',
  ]);
  const button = area.querySelector('button')!;
  vi.advanceTimersByTime(1500);
  hear(tasks);
  expect(lines()[2]).toBe('build · a · 1m');
  expect(area.querySelector('button')).toBe(button);

  said.length = 0;
  button.click();
  vi.advanceTimersByTime(150);
  expect(said).toEqual([['stop', 'a'], ['list']]);
  hear([]);
  expect(area.textContent).toBe('No background tasks running.');
});
