import { once } from 'node:events';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';

const exitCode = async (app: App, leave: () => unknown) => {
  const exited = once(app.main, 'exit');
  await leave();
  const [code] = await exited;
  return code as number | null;
};

test.each<[string, (app: App) => unknown]>([
  ['closing the last window', async (app) => (await app.window()).send('Page.close')],
  ['the desktop’s log-out', (app) => process.kill(app.pid, 'SIGTERM')],
  ['Ctrl+C in the terminal', (app) => process.kill(app.pid, 'SIGINT')],
])('%s ends the browser with all its processes', async (_, leave) => {
  await using app = await startApp();
  await app.window();
  expect(await exitCode(app, () => leave(app))).toBe(0);
  expect(app.processes()).toEqual([]);
});

test('when the main process is killed nothing of the browser lives on, and the next start is a normal one', async () => {
  await using app = await startApp();
  await app.window();
  await app.kill();
  await expect.poll(() => app.processes(), { timeout: 5000 }).toEqual([]);
  await app.start();
  await app.window();
});
