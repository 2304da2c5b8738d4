/** What is typed into a window before its page can hear it. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { HEARS_KEYS } from '../../shared/guest-wire.ts';
import { letterKey } from '../../shared/page-key.ts';
import { DRAWN } from '../../shared/page-scripts.ts';
import { sharedTime } from '../../shared/press-time.ts';
import type { EngineWindow } from './engine-window.ts';
import type { Page } from './page.ts';
import { serveSite, startTestPlatform } from './testing/site.ts';

let platform: Awaited<ReturnType<typeof startTestPlatform>>;
beforeAll(async () => {
  platform = await startTestPlatform();
}, 60_000);
afterAll(() => platform.end());

const type = (page: Page, text: string) => {
  for (const letter of text) page.press({ key: { ...letterKey(letter), code: `Key${letter}` }, time: sharedTime() });
};

test('a sign-in window comes up in the middle of the screen, and its first field gets what was typed before the page was there', async () => {
  const site = await serveSite({ '/sign-in': '<input autofocus><input>' });
  platform.windows.once('opened', (opened) => {
    const { frame } = opened as EngineWindow;
    frame.once('dom-ready', () => type(frame, 'abc'));
  });
  const window = (await platform.windows.openPage({
    title: 'Sign in',
    url: `${site.origin}/sign-in`,
    width: 460,
    height: 680,
    session: platform.sessions.default,
  })) as EngineWindow;
  expect(await window.frame.run('[screenX, outerWidth]')).toEqual([(1920 - 460) / 2, 460]);
  await expect
    .poll(() => window.contents.run('document.querySelector("input").value'), { timeout: 20_000 })
    .toBe('abc');
  window.close();
  site.close();
}, 60_000);

test('keys that come before the frame are pressed once more when it is there, and later ones after them', async () => {
  const { frame } = platform.openWindow() as EngineWindow;
  await frame.run(`globalThis.heard = { keydown: '', keyup: '' };
    for (const type in heard) addEventListener(type, ({ key }) => { heard[type] += key; });`);
  await frame.run(DRAWN); // the engine drops what comes before
  type(frame, 'ab');
  await expect.poll(() => frame.run('heard'), { timeout: 20_000 }).toEqual({ keydown: '', keyup: 'ab' });
  await frame.run(`document.dispatchEvent(new Event('${HEARS_KEYS}'))`);
  type(frame, 'c');
  await expect.poll(() => frame.run('heard.keydown'), { timeout: 20_000 }).toBe('abc');
}, 60_000);
