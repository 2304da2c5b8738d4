import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import type { Page } from './harness/page.ts';

type Place = { x: number; y: number; width: number; height: number };
const place = (window: Page) => window.run<Place>('({ x: screenX, y: screenY, width: outerWidth, height: outerHeight })');
const places = async (app: App, count: number) => {
  await app.window(count - 1);
  return Promise.all(Array.from({ length: count }, async (_, index) => place(await app.window(index))));
};
/** Its frame is there, so the main process has answered it. */
const drawn = async (app: App, index: number) => {
  const window = await app.window(index);
  await window.until("!!document.querySelector('aside, nav, [data-id]')");
  return window;
};
const byPlace = (a: Place, b: Place) => a.x - b.x || a.y - b.y;
const layout = (app: App) => JSON.parse(app.read('chrome-window-state.json') ?? '{"windows":[]}').windows as (Place & { view: Record<string, unknown> })[];

test.each<[string, (app: App) => Promise<void>]>([
  ['log-out', (app) => app.stop()],
  ['a crash', (app) => app.kill()],
])('after %s three windows are back in their places, with their panels', async (_, end) => {
  await using app = await startApp();
  await (await drawn(app, 0)).press('Control+N');
  await (await drawn(app, 1)).press('Control+N');
  const third = await drawn(app, 2);
  await third.run("vantle.invoke('set-window-view-state', { panel: { kind: 'downloads', pos: 'right', size: 280 } })");
  const before = (await places(app, 3)).sort(byPlace);
  expect(new Set(before.map(({ x }) => x)).size).toBe(3);
  await expect.poll(() => layout(app).map(({ x }) => x).sort((a, b) => a - b)).toEqual(before.map(({ x }) => x));

  await end(app);
  await app.start();
  await expect.poll(async () => (await places(app, 3)).sort(byPlace)).toEqual(before);
});

test('a window from a display that is gone opens where it can be seen, and a damaged neighbour costs only itself', async () => {
  await using app = await startApp({ start: false });
  mkdirSync(app.userData, { recursive: true });
  const display = { id: '77', workArea: { x: 5000, y: 0, width: 1920, height: 1080 }, scaleFactor: 1 };
  writeFileSync(join(app.userData, 'chrome-window-state.json'), JSON.stringify({ version: 4, windows: [{ width: 'wide' }, { x: 5100, y: 60, width: 900, height: 650, display }] }));
  await app.start();
  const window = await app.window();
  await expect.poll(async () => (await place(window)).x).toBeLessThan(1000);
  expect(await app.windows()).toHaveLength(1);
});

test('closing a window while it opens leaves the others alone', async () => {
  await using app = await startApp();
  const first = await drawn(app, 0);
  await first.run("Promise.all([vantle.invoke('open-new-window'), vantle.invoke('open-new-window')])");
  const late = await drawn(app, 1);
  await late.press('Control+Shift+W');
  await expect.poll(() => app.windows(), { timeout: 10_000 }).toHaveLength(2);
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(await app.windows()).toHaveLength(2);
  expect(await first.run('vantle.invoke("accounts-list")')).toMatchObject({ currentLocalId: 'default' });
});
