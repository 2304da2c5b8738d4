import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { noted, openTab, Page, until } from './harness/page.ts';
import { wav } from './sites/files.ts';

test('a file opened at startup can load files next to it, but nothing else on this computer', async () => {
  await using app = await startApp({ start: false });
  const folder = join(app.home, 'my papers');
  mkdirSync(folder);
  writeFileSync(join(folder, 'style.css'), 'h1 { color: rgb(1, 2, 3); }');
  writeFileSync(join(folder, 'secret.txt'), 'beside');
  writeFileSync(join(folder, 'script.md'), '0');
  writeFileSync(join(app.home, 'above.js'), 'document.title = "above";');
  writeFileSync(
    join(folder, 'Paper.HTML'),
    `<link rel="stylesheet" href="style.css"><script src="../above.js"></script><h1>Paper</h1>
    <iframe src="secret.txt"></iframe><script>fetch('secret.txt').then((r) => r.text()).then((t) => { document.title = t; }, () => { document.title ||= 'refused'; });</script>`,
  );
  await app.start([join('my papers', 'Paper.HTML')]);
  const page = await app.tab('Paper.HTML');
  expect(
    await page.until(
      "document.querySelector('h1') && getComputedStyle(document.querySelector('h1')).color === 'rgb(1, 2, 3)'",
    ),
  ).toBe(true);
  await page.until("document.title === 'refused'");
  expect(await page.run("document.querySelector('iframe').contentDocument")).toBeNull();
  const frame = await app.window();
  await frame.until(`document.body.innerText.includes('Paper.HTML')`);

  // Other sites can't read any of it, whatever name they try.
  const runs = (site: Page, address: string) =>
    site.run(`new Promise((resolve) => {
    const script = document.createElement('script');
    script.src = ${JSON.stringify(address)};
    script.onload = script.onerror = ({ type }) => resolve(type);
    document.body.append(script);
  })`);
  app.launch(['https://alpha.test/page']);
  const other = await app.tab('alpha.test/page');
  const address = await page.run<string>('location.href');
  expect(address).not.toBe(pathToFileURL(join(folder, 'Paper.HTML')).href);
  expect(await runs(other, new URL('../above.js', address).href)).toBe('error');

  // Nor can a site in a tab that showed a file before.
  app.launch([join('my papers', 'script.md')]);
  const script = await app.tab('script.md');
  const shown = await script.run<string>('location.href');
  await script.run("void setTimeout(() => { location.href = 'https://alpha.test/page?title=After'; })");
  expect(await runs(await app.tab('After'), shown)).toBe('error');
});

test('local audio is seekable, and long text files are shown in full', async () => {
  await using app = await startApp({ start: false });
  writeFileSync(join(app.home, 'long.wav'), wav(440, 120));
  writeFileSync(join(app.home, 'long.md'), `${'line\n'.repeat(200_000)}end`);
  writeFileSync(join(app.home, 'player.html'), '<audio src="long.wav" controls></audio>');
  await app.start(['player.html']);
  const player = await app.tab('player.html');
  await player.until("document.querySelector('audio')?.duration > 119");
  await player.run("document.querySelector('audio').currentTime = 100");
  await player.until(
    "(({ seeking, currentTime, readyState }) => !seeking && currentTime >= 100 && readyState > 1)(document.querySelector('audio'))",
  );
  app.launch(['long.md']);
  await (await app.tab('long.md')).until(
    "document.body.textContent.length === 1_000_003 && document.body.textContent.endsWith('end')",
  );
});

test('a local page can write into an empty frame of its own, like an editor, but shares nothing with other files', async () => {
  await using app = await startApp({ start: false });
  for (const name of ['recipes', 'other'])
    writeFileSync(
      join(app.home, `${name}.html`),
      `<iframe></iframe><script>
        const { document: inner } = document.querySelector('iframe').contentWindow;
        inner.write('<textarea>Dough</textarea>');
        inner.close();
        document.title = inner.querySelector('textarea').value + (localStorage.said ?? '');
        localStorage.said = ' ' + location.pathname;
      </script>`,
    );
  await app.start(['recipes.html']);
  const page = await app.tab('recipes.html');
  await page.until("document.title === 'Dough'");
  const reads = `fetch('other.html').then((response) => response.text(), () => 'refused')`;
  expect(await page.run(reads)).toBe('refused');
  expect(await page.run(reads.replace('other', 'recipes'))).toBe('refused');
  await page.hasKeyboard();
  await page.press('F5');
  await page.until("document.title.endsWith('recipes.html')");
  app.launch(['other.html']);
  await (await app.tab('other.html')).until("document.title === 'Dough'");
});

test('a local file is shown at the same place after its tab slept', async () => {
  await using app = await startApp({ start: false });
  writeFileSync(join(app.home, 'long.md'), 'line\n'.repeat(2000));
  await app.start(['long.md']);
  const frame = await app.window();
  const file = await app.tab('long.md');
  await file.until("document.readyState === 'complete'");
  await file.run('scrollTo(0, 5000)');
  await noted(frame, file);
  await openTab(frame, 'alpha.test/page?title=Other');
  await app.tab('title=Other');
  await frame.press('Control+Shift+H');
  await until(async () => !(await app.tabs()).some((url) => url.includes('/long.md')), 'sleep');
  await frame.click('.tab:not(.active)');
  await (await app.tab('long.md')).until('scrollY === 5000');
});

test('only the user can open local files, never a page', async () => {
  await using app = await startApp({ start: false });
  for (const name of ['open', 'secret']) writeFileSync(join(app.home, `${name}.html`), `the ${name} text`);
  await app.start(['open.html']); // files are served from now on
  const name = (await (await app.tab('open.html')).run<string>('location.href')).replace('open.html', 'secret.html');
  app.launch(['https://alpha.test/page?title=Site']);
  const site = await app.tab('title=Site');
  const texts = async () => {
    const { targetInfos } = await app.protocol.send('Target.getTargets', { filter: [{}] });
    const shown = targetInfos.filter(({ type }: { type: string }) => type === 'webview' || type === 'iframe');
    return Promise.all(
      shown.map(async ({ targetId }: { targetId: string }) =>
        (await Page.attach(app.protocol, targetId)).run('document.body.innerText').catch(() => ''),
      ),
    );
  };
  // Nor can it find the browser's own pages, which would reveal the browser.
  const seesOurs = "fetch('http://vantle.localhost:8910/icon.png', { mode: 'no-cors' }).then(() => true, () => false)";
  expect(await site.run(seesOurs)).toBe(false);
  const ways: Record<string, () => Promise<unknown>> = {
    window: () => site.run(`void open('${name}')`),
    'a window that goes on': () =>
      site.run(`{ const other = open('/page'); setTimeout(() => { other.location = '${name}'; }, 500); }`),
    'Ctrl and click': () => site.click('a', { modifiers: 2 }),
    'middle click': () => site.click('a', { button: 'middle' }),
    'the name that people use': () => site.run(`void open('file://${join(app.home, 'secret.html')}')`),
    frame: () =>
      site.run(`{ document.body.append(Object.assign(document.createElement('iframe'), { src: '${name}' })); }`),
    form: () => site.run(`document.querySelector('form').submit()`),
    redirect: () => site.run(`void (location.href = '/redirect?to=${encodeURIComponent(name)}')`),
    'two at once': () => site.run(`location.href = '${name}#a'; void (location.href = '${name}#b')`),
  };
  for (const [way, go] of Object.entries(ways)) {
    await site.send('Page.navigate', { url: 'https://alpha.test/page' });
    await site.until("location.pathname === '/page' && document.readyState === 'complete'");
    await site.run(
      `document.body.innerHTML = '<a href="${name}">more</a><form method="post" action="${name}"></form>'`,
    );
    await go();
    await new Promise((resolve) => setTimeout(resolve, 1000));
    expect(await texts(), way).not.toContain('the secret text');
  }

  app.launch(['secret.html']);
  await expect.poll(texts, { timeout: 30_000 }).toContain('the secret text');
});
