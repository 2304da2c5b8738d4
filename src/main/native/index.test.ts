import { expect, test } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { native } from './index.ts';

test('a page is identified by the document that sends the request, even before its address is known', async () => {
  await using main = startMain();
  const { platform, shell } = main;
  native.start!(shell, {} as never);
  const contents = platform.guest(await main.open(), '');
  const ask = (frame: object) =>
    new Promise((resolve) => {
      const document = { tell: () => {}, gone: new AbortController().signal };
      const call = [{ channel: 'publish:view-close', payload: { id: 1 } }]; // only for the page itself
      const plea = { pressed: false, features: [] };
      const sender = { contents, document, plea, frame: frame as { url: string; origin: string; top: boolean } };
      void platform.channels.receive(['invoke', 0, 'quibNative:invoke', call, plea], sender, (ok, value) =>
        resolve(ok || value),
      );
    });
  const origin = 'https://notes.quibnet.test';
  expect(await ask({ url: `${origin}/`, origin, top: true })).toBe(true);
  expect(await ask({ url: `${origin}/`, origin, top: false })).toContain('unavailable for this browser identity');
  expect(await ask({ url: 'about:blank', origin, top: true })).toContain('unavailable');
  expect(await ask({ url: 'https://site.test/', origin: 'https://site.test', top: true })).toContain('not open');
});
