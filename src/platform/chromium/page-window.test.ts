import { expect, test } from 'vitest';
import { letterKey } from '../../shared/page-key.ts';
import { serveSite, startTestPlatform } from './testing/site.ts';
import type { EngineWindow } from './engine-window.ts';

test('a sign-in window comes up in the middle, and what is typed before its page is there stands in the first field', async () => {
  const site = await serveSite({ '/sign-in': '<input autofocus><input>' });
  const platform = await startTestPlatform();
  try {
    platform.windows.on('opened', (window) => {
      const { frame } = window as EngineWindow;
      frame.once('dom-ready', () => {
        for (const letter of 'ada') frame.press({ key: letterKey(letter), time: Date.now() });
      });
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
      .toBe('ada');
  } finally {
    await platform.end();
    site.close();
  }
}, 60_000);
