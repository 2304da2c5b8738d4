import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ChromeTab, DockApp, SessionPayload } from '../src/shared/records.ts';
import { type App, startApp } from './harness/app.ts';
import { type Page, type Point, until } from './harness/page.ts';
import type { Fields } from './harness/protocol.ts';

const SOON = { timeout: 20_000 };
const tab = (id: string, more: Partial<ChromeTab>): ChromeTab => ({
  id,
  title: id,
  url: `https://alpha.test/page?title=${id}`,
  app: null,
  group: null,
  loading: false,
  canGoBack: false,
  canGoForward: false,
  hibernated: true,
  crashed: false,
  ...more,
});

/** Three apps, a group at the top, and more loose tabs than fit in the sidebar. */
function layDown(app: App): void {
  const apps = ['Red', 'Green', 'Blue'].map(
    (title, order): DockApp => ({
      id: `a-${title}`,
      type: 'pwa',
      title,
      startUrl: `https://${title}.alpha.test/app`,
      order,
      pinned: false,
      selectedTabId: null,
    }),
  );
  const loose = Array.from({ length: 30 }, (_, index) => tab(`t${index + 10}`, {}));
  const session: SessionPayload = {
    tabs: [tab('t1', { group: 'g1' }), ...loose],
    apps,
    groups: [{ id: 'g1', title: 'Trip', order: 0 }],
    activeTabId: 't1',
    activeAppId: null,
    split: null,
  };
  mkdirSync(app.userData, { recursive: true });
  writeFileSync(join(app.userData, 'chrome-session.json'), JSON.stringify(session));
}

const ids = (frame: Page, within: string) =>
  frame.run<string[]>(
    `[...document.querySelectorAll(${JSON.stringify(`${within} [data-drag-id]`)})].map((item) => item.dataset.dragId)`,
  );
const width = (frame: Page) =>
  frame.run<number>("Math.round(document.querySelector('.sb-resize').parentElement.getBoundingClientRect().width)");

/** Drags through all the given points with the button held. */
async function pull(frame: Page, from: string, places: (Point | (() => Promise<Point | void>))[]): Promise<void> {
  let at = await frame.hover(from);
  const mouse = (type: string, buttons: number) =>
    frame.send('Input.dispatchMouseEvent', {
      type,
      ...at,
      button: 'left',
      buttons,
      clickCount: 1,
      pointerType: 'mouse',
    });
  await mouse('mousePressed', 1);
  for (const place of places) {
    at = (typeof place === 'function' ? await place() : place) ?? at;
    await mouse('mouseMoved', 1);
  }
  await mouse('mouseReleased', 0);
}

test('resizing and dragging work over pages, and the result survives a restart', async () => {
  await using app = await startApp({ start: false });
  layDown(app);
  await app.start();
  const frame = await app.window();
  const page = await app.tab('title=t1');
  const middle = { x: 800, y: 400 };

  // Grabbed in its middle, 2 px from the sidebar's edge.
  await pull(frame, '.sb-resize', [{ x: 500, y: 300 }, middle, { x: 398, y: 500 }]);
  await expect.poll(() => width(frame)).toBe(400);

  await frame.press('Control+d');
  await frame.click('.split-picker button:nth-of-type(1)');
  await frame.find('.pane-div');
  const before = await page.run<number>('innerWidth');
  await pull(frame, '.pane-div', [
    { x: 1000, y: 300 },
    { x: 500, y: 300 },
    { x: 650, y: 500 },
  ]);
  await expect.poll(() => page.run<number>('innerWidth'), SOON).toBeLessThan(before - 100);
  const part = (window: Page) => window.run<string>("document.querySelector('[data-tab-frame=t1]').style.width"); // the window may be restored at a smaller size
  const split = await part(frame);

  const apps = await ids(frame, '.dock');
  const first = await frame.find(`.dock [data-drag-id="${apps[0]}"]`);
  await pull(frame, `.dock [data-drag-id="${apps[2]}"]`, [middle, { x: first.x - 8, y: first.y }]);
  await expect.poll(() => ids(frame, '.dock')).toEqual([apps[2], apps[0], apps[1], ...apps.slice(3)]);

  // Held at the top edge of the list, the last tab scrolls up to the first group.
  const last = '.tab[data-drag-id="t39"]';
  await frame.run("document.querySelector('.sb-scroll').scrollTop = 1e6");
  const list = await frame.run<{ top: number }>(
    "document.querySelector('.sb-scroll').getBoundingClientRect().toJSON()",
  );
  await pull(frame, last, [
    middle,
    { x: 200, y: list.top + 4 },
    async () => void (await frame.until("document.querySelector('.sb-scroll').scrollTop === 0")),
    () => frame.find('.tab[data-drag-id="t1"]'),
  ]);
  const trip = () =>
    (JSON.parse(app.read('dock-store.json') ?? '{"tabs":[]}').tabs as { tabId: string; appId: string }[])
      .filter(({ appId }) => appId === 'g1')
      .map(({ tabId }) => tabId);
  await expect.poll(() => trip().sort(), SOON).toEqual(['t1', 't39']);
  expect(await frame.run("document.querySelectorAll('.lifted, .drag-sheet').length")).toBe(0);

  await app.stop();
  await app.start();
  const again = await app.window();
  await again.find('.tab[data-drag-id="t39"]');
  expect(await width(again)).toBe(400);
  expect((await ids(again, '.dock')).slice(0, 2)).toEqual([apps[2], apps[0]]);
  expect(trip().sort()).toEqual(['t1', 't39']);
  await expect.poll(() => part(again), SOON).toBe(split);
});

test('a tab dragged to another window opens there', async () => {
  await using app = await startApp({ start: false });
  layDown(app);
  await app.start();
  const source = await app.window();
  await source.press('Control+n');
  const target = await app.window(1);
  await target.find('.tab[data-drag-id="t35"]'); // close to its new tab

  // System drag and drop stops at the edge of a page under test, so we pass its data on ourselves.
  await source.send('Input.setInterceptDrags', { enabled: true });
  const carried = new Promise<Fields>((resolve) =>
    app.protocol.listen((method, { data }) => {
      if (method === 'Input.dragIntercepted') resolve(data);
    }),
  );
  await source.hover('.tab[data-drag-id="t12"]');
  const { x, y } = await source.find('.tab[data-drag-id="t12"] .window-handle');
  await pull(source, '.tab[data-drag-id="t12"] .window-handle', [
    { x: x - 5, y: y + 3 },
    { x: x - 15, y: y + 12 },
    async () => {
      const data = await carried;
      const list = await target.find('.tab[data-drag-id="t35"]');
      for (const type of ['dragEnter', 'dragOver', 'drop'])
        await target.send('Input.dispatchDragEvent', { type, ...list, data });
    },
  ]);
  await target.until("document.querySelector('.tab.active').dataset.dragId === 't12'");
  await until(
    () => source.run("document.querySelector('.tab.active').dataset.dragId === 't1'"),
    'the first window as it was',
  );
});

test('a tab opens while a picture is held over it, so that its page can take it', async () => {
  await using app = await startApp({ start: false });
  layDown(app);
  await app.start();
  const frame = await app.window();
  await frame.until("document.querySelector('[data-drag-id=t10] .hit')");
  const data = { items: [{ mimeType: 'text/uri-list', data: 'https://alpha.test/photo' }], dragOperationsMask: 1 };
  const place = await frame.hover('[data-drag-id=t10]');
  for (const type of ['dragEnter', 'dragOver']) await frame.send('Input.dispatchDragEvent', { type, ...place, data });
  await frame.until("document.querySelector('[data-drag-id=t10].active')");
});

test('a page follows a drag that leaves it, and hears where it ends', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const frame = await app.window();
  const page = await app.tab('alpha.test/page');
  const listen = (to: Page) =>
    to.run(`globalThis.heard = [];
      for (const type of ['mousedown', 'mousemove', 'mouseup'])
        addEventListener(type, ({ buttons, clientX }) => heard.push([type, buttons, Math.sign(clientX)].join(' '))); 0`);
  await listen(page);
  await frame.drag({ x: 800, y: 400 }, { x: 100, y: 400 }, { steps: 2 });
  const ended = ['mousemove 0 1', 'mousedown 1 1', 'mousemove 1 1', 'mousemove 1 -1', 'mouseup 0 -1'];
  await expect.poll(() => page.run('heard'), SOON).toEqual(ended);

  // A drag that begins in the window's own page is none of the visited page's business.
  await frame.drag({ x: 100, y: 600 }, { x: 150, y: 620 });
  await frame.hover({ x: 800, y: 400 });
  await expect.poll(() => page.run('heard'), SOON).toEqual([...ended, 'mousemove 0 1']);

  // The page below a popup takes no part in a drag from there, and hears the mouse again afterwards.
  await page.click({ x: 5, y: 5 });
  await page.run("open('/page?title=Over'); 0");
  const over = await app.tab('Over');
  await frame.until("document.querySelector('.popup-frame header')?.innerText === 'alpha.test'");
  await listen(over);
  await until(async () => {
    await frame.click({ x: 800, y: 400 });
    return over.run("heard.includes('mousedown 1 1')");
  }, 'a popup that hears clicks');
  await over.hasKeyboard();
  const below = await frame.run<Point>(`(() => {
    const { x, y } = document.querySelector('.guest-frame > controlledframe').getBoundingClientRect();
    return { x: x + 4, y: y + 300 };
  })()`);
  const isPassed = (passed: boolean) =>
    frame.until(
      `document.querySelector('.guest-frame > controlledframe').style.pointerEvents === '${passed ? 'none' : ''}'`,
    );
  await frame.drag({ x: 800, y: 400 }, below, { during: async () => void (await isPassed(true)) });
  await over.until("heard.at(-1) === 'mouseup 0 -1'");
  await listen(page);
  await until(async () => {
    await frame.hover(below);
    return page.run("heard.includes('mousemove 0 1')");
  }, 'the mouse in the page below');

  // A photo can be dropped there, even if the engine saw only after the first moves that the drag carries one.
  await frame.drag({ x: 800, y: 400 }, below, {
    during: async () => {
      await isPassed(true);
      const data = { items: [{ mimeType: 'text/uri-list', data: 'https://alpha.test/photo' }], dragOperationsMask: 1 };
      for (const type of ['dragEnter', 'dragOver'])
        await frame.send('Input.dispatchDragEvent', { type, ...below, data });
      await isPassed(false);
    },
  });
});
