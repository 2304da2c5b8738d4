import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';

test('a file given at the start is shown with what lies beside it, and nothing else of the machine can be read', async () => {
  await using app = await startApp({ start: false });
  const folder = join(app.home, 'my papers');
  mkdirSync(folder);
  writeFileSync(join(folder, 'style.css'), 'h1 { color: rgb(1, 2, 3); }');
  writeFileSync(join(folder, 'secret.txt'), 'beside');
  writeFileSync(join(app.home, 'above.js'), 'document.title = "above";');
  writeFileSync(join(folder, 'Paper.HTML'), `<link rel="stylesheet" href="style.css"><script src="../above.js"></script><h1>Paper</h1>
    <iframe src="secret.txt"></iframe><script>fetch('secret.txt').then((r) => r.text()).then((t) => { document.title = t; }, () => { document.title ||= 'refused'; });</script>`);
  await app.start([join('my papers', 'Paper.HTML')]);
  const page = await app.tab('Paper.HTML');
  expect(await page.until("document.querySelector('h1') && getComputedStyle(document.querySelector('h1')).color === 'rgb(1, 2, 3)'")).toBe(true);
  await page.until("document.title === 'refused'");
  expect(await page.run("document.querySelector('iframe').contentDocument")).toBeNull();
  const frame = await app.window();
  await frame.until(`document.body.innerText.includes('Paper.HTML')`);

  // Another site gets none of it, whatever name it tries.
  app.launch(['https://alpha.test/page']);
  const other = await app.tab('alpha.test/page');
  const address = await page.run<string>('location.href');
  expect(address).not.toBe(pathToFileURL(join(folder, 'Paper.HTML')).href);
  expect(await other.run(`fetch(${JSON.stringify(address)}, { mode: 'no-cors' }).then(() => new Promise((resolve) => {
    const picture = document.createElement('script');
    picture.src = new URL('../above.js', ${JSON.stringify(address)});
    picture.onload = picture.onerror = () => resolve(document.title);
    document.body.append(picture);
  }))`)).not.toBe('above');
});
