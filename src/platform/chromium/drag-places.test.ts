import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DragPlace } from '../../shared/guest-wire.ts';
import { startTestPlatform } from './testing/site.ts';

const LATE = { timeout: 20_000 };

let platform: Awaited<ReturnType<typeof startTestPlatform>>;
beforeAll(async () => {
  platform = await startTestPlatform();
}, 60_000);
afterAll(() => platform.end());

test('a window reports where it can be dragged, without its buttons, and again after its page has changed', async () => {
  const heard: DragPlace[][] = [];
  platform.windows.once('opened', (window) => window.on('drag-places', (places) => heard.push(places)));
  const window = await platform.windows.openSmall({ title: 'Question', body: '', width: 420, height: 200 });
  const [left, top, width] = (await window.contents.run(
    '[(outerWidth - innerWidth) / 2, (outerHeight - innerHeight) / 2, innerWidth]',
  )) as number[];
  const button = [false, left! + width! - 38, top, 38, 38];
  await expect.poll(() => heard.at(-1), LATE).toEqual([[true, left, top, width, 38], button]);
  await window.contents.run("document.querySelector('header').className = 'gone'");
  await window.contents.run(
    "document.head.append(Object.assign(document.createElement('style'), { textContent: '.gone { visibility: hidden }' }))",
  );
  await expect.poll(() => heard.at(-1), LATE).toEqual([]);
  window.close();
}, 60_000);
