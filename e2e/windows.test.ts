import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import type { Page } from './harness/page.ts';

const SOON = { timeout: 15_000 };
type Place = { x: number; y: number; width: number; height: number };
const place = (window: Page) => window.run<Place>('({ x: screenX, y: screenY, width: outerWidth, height: outerHeight })');
const byPlace = (a: Place, b: Place) => a.x - b.x || a.y - b.y;
const layout = (app: App) => JSON.parse(app.read('chrome-window-state.json') ?? '{"windows":[]}').windows as (Place & { view: Record<string, unknown> })[];

function layLayout(app: App, windows: unknown[]): void {
  mkdirSync(app.userData, { recursive: true });
  writeFileSync(join(app.userData, 'chrome-window-state.json'), JSON.stringify({ version: 4, windows }));
}

test.each<[string, (app: App) => Promise<void>]>([
  ['log-out', (app) => app.stop()],
  ['a crash', async (app) => {
    await app.kill();
    await expect.poll(() => app.processes(), SOON).toEqual([]);
  }],
])('after %s three windows are back in their places, with their panels', async (_, end) => {
  await using app = await startApp({ start: false });
  const saved = [10, 60, 110].map((x) => ({ x, y: x / 2, width: 600, height: 400 }));
  layLayout(app, saved);
  await app.start();
  const windows = [await app.window(0), await app.window(1), await app.window(2)];
  await expect.poll(async () => (await Promise.all(windows.map(place))).sort(byPlace), SOON).toEqual(saved);
  const [first] = windows;
  await first!.run("vantle.invoke('set-window-view-state', { panel: { kind: 'history', pos: 'right', size: 280 } })");
  await first!.press('Control+N');
  await app.window(3);
  await expect.poll(() => layout(app).length, SOON).toBe(4);

  await end(app);
  await app.start();
  await app.window(3);
  const places = async () => (await Promise.all([0, 1, 2, 3].map(async (index) => place(await app.window(index))))).sort(byPlace);
  await expect.poll(places, SOON).toEqual(expect.arrayContaining(saved));
  await expect.poll(async () => (await Promise.all([0, 1, 2, 3].map(async (index) => (await app.window(index)).text()))).filter((text) => text.includes('History')).length, SOON).toBe(1);
});

test('a window from a display that is gone opens where it can be seen, and a damaged neighbour costs only itself', async () => {
  await using app = await startApp({ start: false });
  const display = { id: '77', workArea: { x: 5000, y: 0, width: 1920, height: 1080 }, scaleFactor: 1 };
  layLayout(app, [{ width: 'wide' }, { x: 5100, y: 60, width: 900, height: 650, display }]);
  await app.start();
  const window = await app.window();
  await expect.poll(async () => (await place(window)).x, SOON).toBeLessThan(1000);
  expect(await app.windows()).toHaveLength(1);
});

test('closing a window while it opens leaves the others alone', async () => {
  await using app = await startApp();
  const first = await app.window(0);
  await first.run("Promise.all([vantle.invoke('open-new-window'), vantle.invoke('open-new-window')])");
  const late = await app.window(1);
  await late.press('Control+Shift+W');
  await expect.poll(() => app.windows(), SOON).toHaveLength(2);
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(await app.windows()).toHaveLength(2);
  expect(await first.run('vantle.invoke("accounts-list")')).toMatchObject({ currentLocalId: 'default' });
});
