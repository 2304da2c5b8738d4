import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';

test('search suggestions need consent, never include addresses, and never block typing', async () => {
  await using app = await startApp({
    args: ['--url=https://alpha.test/cookie'],
    env: { QUIB_REMOTE_SUGGEST_ENDPOINT: 'https://alpha.test/suggest?ms=700' },
  });
  const frame = await app.window();
  const page = await app.tab('/cookie');
  await page.until("document.readyState === 'complete' && document.hasFocus()");
  const asked = () =>
    app.sites.visitsOf('/suggest').map(({ url, cookie }) => new URL(url).searchParams.get('q') + cookie);
  const pause = () => new Promise((resolve) => setTimeout(resolve, 800));
  await page.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('lisbon trains');
  await pause();
  expect(asked()).toEqual([]);
  await frame.click('text=Remote suggestions: Off');
  await frame.until("document.querySelector('.cmdk').innerText.includes('lisbon trains at night')");
  expect(asked()).toEqual(['lisbon trains']);

  await frame.press('Control+a');
  await frame.type('ada@alpha.test');
  await pause();
  await frame.press('Control+a');
  await frame.type('alpha.test/page?title=Secret\n');
  await app.tab('Secret');
  expect(asked()).toEqual(['lisbon trains']);
});
