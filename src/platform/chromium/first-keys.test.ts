/** What is typed into a window before its page can hear it. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EARLY_KEYS, HEARS_KEYS } from '../../shared/guest-wire.ts';
import { letterKey } from '../../shared/page-key.ts';
import { DRAWN } from '../../shared/page-scripts.ts';
import { sharedTime } from '../../shared/press-time.ts';
import type { EngineWindow } from './engine-window.ts';
import type { Page } from './page.ts';
import { serveSite, startTestPlatform } from './testing/site.ts';

const LATE = { timeout: 20_000 };

let platform: Awaited<ReturnType<typeof startTestPlatform>>;
beforeAll(async () => {
  platform = await startTestPlatform();
}, 60_000);
afterAll(() => platform.end());

/** Faster than anyone types. The engine blurs times, so letters pressed within microseconds would change places. */
const APART_MS = 20;
/**
 * Time given to the latest letter. All tests share it, so a later call continues after an earlier
 * one.
 */
let last = 0;

const type = (page: Page, text: string) => {
  for (const letter of text) {
    // The loop runs faster than the clock, so times may lie ahead of it: if the first letter gets
    // 1000, the next two get 1020 and 1040.
    last = Math.max(last + APART_MS, sharedTime());
    page.press({ key: { ...letterKey(letter), code: `Key${letter.toUpperCase()}` }, time: last });
  }
};

test('a sign-in window is centered, and its first field gets text typed before the page loaded', async () => {
  const site = await serveSite({ '/sign-in': '<input autofocus><input>' });
  // Must be registered before openPage, which is awaited until the window exists. The letters go
  // to the window's frame, yet are expected in the page's field.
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
  // On a screen 1920 wide, the left edge is at 730.
  expect(await window.frame.run('[screenX, outerWidth]')).toEqual([(1920 - 460) / 2, 460]);
  await expect.poll(() => window.contents.run('document.querySelector("input").value'), LATE).toBe('abc');
  window.close();
  site.close();
}, 60_000);

test('keys pressed before the frame loads are handed to it once it is ready, before any later ones', async () => {
  const { frame } = platform.openWindow() as EngineWindow;
  await expect.poll(() => frame.run('document.body !== null'), LATE).toBe(true);
  // Keys handed over late and keys heard directly are added to the same string, so it shows their
  // order. A command is noted in place of its key.
  await frame.run(`globalThis.heard = { keydown: '', keyup: '' };
    for (const type in heard) addEventListener(type, ({ key }) => { heard[type] += key; });
    document.addEventListener('${EARLY_KEYS}', ({ detail }) => {
      for (const { key, command } of detail) heard.keydown += command ?? key.key;
    });`);
  await frame.run(DRAWN); // the engine drops earlier keys
  frame.press({ key: { ...letterKey('l'), code: 'KeyL', modifiers: 2, text: undefined }, time: sharedTime() });
  type(frame, 'ab');
  // The keyups prove that all three keys have arrived, while their keydowns are still held back.
  await expect.poll(() => frame.run('heard'), LATE).toEqual({ keydown: '', keyup: 'lab' });
  await frame.run(`document.dispatchEvent(new Event('${HEARS_KEYS}'))`);
  // Typed right after the frame reports that it listens, so this letter would come first if the
  // held keys were not handed over before it.
  type(frame, 'c');
  // The first key arrives as the command "focus-omni", followed by the held "ab" and then "c".
  await expect.poll(() => frame.run('heard.keydown'), LATE).toBe('focus-omniabc');
}, 60_000);
