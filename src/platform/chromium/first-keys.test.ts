/** What is typed into a window before its page can hear it. */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { HEARS_KEYS } from '../../shared/guest-wire.ts';
import { letterKey } from '../../shared/page-key.ts';
import { DRAWN } from '../../shared/page-scripts.ts';
import { sharedTime } from '../../shared/press-time.ts';
import type { EngineWindow } from './engine-window.ts';
import type { Page } from './page.ts';
import { serveSite, startTestPlatform } from './testing/site.ts';

const HEAR = `document.dispatchEvent(new Event('${HEARS_KEYS}'))`;
const LATE = { timeout: 20_000 };

let platform: Awaited<ReturnType<typeof startTestPlatform>>;
beforeAll(async () => {
  platform = await startTestPlatform();
}, 60_000);
afterAll(() => platform.end());

/** Faster than anyone types. The engine blurs times, so letters pressed within microseconds would change places. */
const APART_MS = 20;
let last = 0;

const type = (page: Page, text: string) => {
  for (const letter of text) {
    last = Math.max(last + APART_MS, sharedTime());
    page.press({ key: { ...letterKey(letter), code: `Key${letter.toUpperCase()}` }, time: last });
  }
};

test('a sign-in window is centered, and its first field gets text typed before the page loaded', async () => {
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
  await expect.poll(() => window.contents.run('document.querySelector("input").value'), LATE).toBe('abc');
  window.close();
  site.close();
}, 60_000);

/** A window with a focused text field, and what it receives. */
async function openField(): Promise<Page> {
  const { frame } = platform.openWindow() as EngineWindow;
  await expect.poll(() => frame.run('document.body !== null'), LATE).toBe(true);
  await frame.run(`globalThis.heard = { keydown: '', keyup: '' };
    for (const type in heard) addEventListener(type, ({ key }) => { heard[type] += key; });
    globalThis.field = document.createElement('input');
    document.body.append(field);
    field.focus();`);
  await frame.run(DRAWN); // the engine drops earlier keys
  return frame;
}

test('keys pressed before the frame loads are replayed once it is ready, before any later ones', async () => {
  const frame = await openField();
  type(frame, 'ab');
  await expect.poll(() => frame.run('heard'), LATE).toEqual({ keydown: '', keyup: 'ab' });
  const press = frame.pressEarly.bind(frame);
  vi.spyOn(frame, 'pressEarly').mockImplementationOnce((first) => {
    type(frame, 'cdefghijkl');
    return press(first);
  });
  await frame.run(HEAR);
  await expect.poll(() => frame.run('heard.keydown.length'), LATE).toBe(12);
  expect(await frame.run('[heard.keydown, field.value]')).toEqual(['abcdefghijkl', 'abcdefghijkl']);
}, 60_000);

test('an early shortcut replayed to a visited page is not mistaken for a letter typed afterwards', async () => {
  const frame = await openField();
  const shortcut = { ...letterKey('l'), code: 'KeyL', modifiers: 2, text: undefined };
  frame.press({ key: shortcut, time: sharedTime() });
  await expect.poll(() => frame.run('heard'), LATE).toEqual({ keydown: '', keyup: 'l' });
  vi.spyOn(frame, 'pressEarly').mockImplementationOnce(async () => type(frame, 'al'));
  await frame.run(HEAR);
  await expect.poll(() => frame.run('heard.keydown.length'), LATE).toBe(2);
  expect(await frame.run('heard.keydown')).toBe('al');
}, 60_000);
