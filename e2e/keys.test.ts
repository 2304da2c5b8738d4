import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

test('keys are not lost while pages come and go, a dialog opened from a menu has them, and a page prints', async () => {
  await using app = await startApp();
  const frame = await app.window();
  const palette = "document.activeElement.matches('.cmdk input')";
  const open = async (address: string) => {
    await frame.until(palette);
    await frame.send('Input.insertText', { text: address });
    await frame.press('Alt+Enter');
  };
  await frame.press('Control+l');
  await open('alpha.test/page?title=First');
  await frame.press('Control+l'); // the new tab has no page yet
  await open('alpha.test/endless');
  const endless = await app.tab('endless'); // it shows its text, but never ends loading
  await endless.until('document.hasFocus()');
  await endless.press('Control+l');
  await open('alpha.test/page?title=Last');
  const last = await app.tab('Last');
  await last.until('document.hasFocus()');

  await frame.click('.tab [aria-label^="First"]', { button: 'right' });
  await frame.click('[data-id=context-menu] [data-id="group:new"]');
  await frame.until("document.activeElement.matches('[data-id=group-dialog] input')");
  await frame.type('Trip\n');
  await frame.until("document.querySelector('.tab-list').innerText.includes('Trip')");

  await last.click('h1');
  await last.run("addEventListener('beforeprint', () => { document.title = 'Printing'; }); 0");
  await last.press('Control+p');
  await until(async () => (await frame.text()).includes('Printing'), 'the print dialog');
  expect(await app.windows()).toHaveLength(1);
});
