import { queryObjects } from 'node:v8';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Window } from '../window.ts';
import { Page } from './page.ts';
import { openGuest, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

let platform: TestPlatform;
let window: Window;
let site: Awaited<ReturnType<typeof serveSite>>;

beforeAll(async () => {
  site = await serveSite({ '/page': '<title>Page</title>text' });
  platform = await startTestPlatform();
  window = platform.openWindow();
}, 90_000);
afterAll(async () => {
  await platform?.end();
  site?.close();
}, 30_000);

/** What is still alive after garbage collection. A function is a listener; a map or a set holds pages. */
const alive = () => {
  const count = (kind: Parameters<typeof queryObjects>[0]) =>
    queryObjects(kind, { format: 'count' }) as unknown as number;
  const timers = process.getActiveResourcesInfo().filter((name) => name === 'Timeout').length;
  return {
    pages: count(Page),
    functions: count(Function),
    maps: count(Map),
    sets: count(Set),
    promises: count(Promise),
    timers,
  };
};

test('opening and closing 200 pages leaks nothing', async () => {
  const openAndClose = async (pages: number) => {
    const before = platform.contents.all().length;
    // Closed at every stage: while announced, while loading, and when complete.
    await window.contents.run(`(async () => {
      for (let number = 0; number < ${pages}; number++) {
        const view = own.createGuestView({ url: '${site.origin}/page', tabId: 'many' });
        const loaded = new Promise((resolve) => view.on('stop-loading', resolve));
        const attached = new Promise((resolve) => view.on('attached', resolve));
        document.querySelector('main').append(view.element);
        if (number % 4 === 1) await new Promise((resolve) => setTimeout(resolve, 5));
        if (number % 4 === 2) await attached;
        if (number % 4 === 3) await loaded;
        view.dispose();
      }
    })()`);
    await expect.poll(() => platform.contents.all().length, { timeout: 20_000 }).toBe(before);
    await new Promise((resolve) => setTimeout(resolve, 1500)); // the engine releases them a little later
  };
  await (await openGuest(platform, window, `${site.origin}/page`)).settled();
  await openAndClose(20);
  const before = alive();
  await openAndClose(200);
  // Elements closed before they had a page are kept for ten seconds, in case it still arrives.
  const grown = () => {
    const after = alive();
    const kinds = Object.keys(before) as (keyof typeof before)[];
    return kinds.filter((kind) => after[kind] - before[kind] >= (kind === 'pages' ? 1 : 100));
  };
  await expect.poll(grown, { timeout: 20_000, interval: 1000 }).toEqual([]);
}, 180_000);
