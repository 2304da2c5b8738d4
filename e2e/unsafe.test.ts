import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { openTab } from './harness/page.ts';

test('insecure sites are labeled "Not secure", and forms on secure pages cannot be sent to them', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/form'] });
  const frame = await app.window();
  const address = (text: string) =>
    frame.until(`document.querySelector('[data-id=address]').innerText.replace(/\\s+/g, ' ').startsWith('${text}')`);
  const page = await app.tab('/form');
  await address('alpha.test');
  await page.until("document.readyState === 'complete'");
  await page.run(
    "const form = document.querySelector('form'); form.action = 'http://beta.test/echo'; form.requestSubmit(); 0",
  );
  await frame.until("document.querySelector('.toast')?.innerText.includes('The form was not sent')");
  expect(app.sites.visitsOf('/echo')).toEqual([]);

  await openTab(frame, 'http://beta.test/page');
  await address('Not secure beta.test');
  await openTab(frame, 'https://bad.test/page');
  await frame.until("document.body.innerText.includes('This connection is not private')");
  await address('bad.test');
  await new Promise((resolve) => setTimeout(resolve, 600)); // clicks right after it appears are ignored
  await frame.click('text=Continue');
  await address('Not secure bad.test');
});
