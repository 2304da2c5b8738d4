import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CALM } from './harness/app.ts';
import { HOST_WORLD } from '../src/shared/host-wire.ts';
import { until, type Page } from './harness/page.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

test('pages get a file that someone chooses, and all files of a folder with their paths', async () => {
  const app = await sharedApp('https://alpha.test/fields');
  const page = await app.tab('/fields');
  const album = join(app.home, 'album');
  mkdirSync(join(album, 'sub'), { recursive: true });
  writeFileSync(join(album, 'one.png'), 'one');
  writeFileSync(join(album, 'sub/two.txt'), 'two!');
  symlinkSync(album, join(album, 'sub/around'));
  const choose = async (field: string, path: string) => {
    await page.click(field);
    const chooser = await app.question();
    await chooser.click('#name');
    await chooser.type(`${path}\n`);
    return chooser;
  };
  const heard = (text: string) => page.until(`log.textContent.includes(${JSON.stringify(text)})`);

  await page.run("file.addEventListener('cancel', () => { file.title = navigator.userActivation.isActive; }); 0");
  const chooser = await choose('#file', join(album, 'gone.png'));
  await chooser.until("problem.textContent.includes('no file')");
  await chooser.press('Escape');
  // `run` would count as a click. A page that still has one could open the next dialog at once, forever.
  const told = async () => (await page.send('Runtime.evaluate', { expression: 'file.title' })).result.value;
  expect(await until(told, 'the end of the dialog')).toBe('false');
  await heard('cancel file');
  await choose('#file', join(album, 'one.png'));
  await heard('change file one.png');

  await page.run(
    `document.body.insertAdjacentHTML('beforeend', '<form id="sent"></form>'); folder.name = 'folder'; folder.setAttribute('form', 'sent')`,
  );
  await choose('#folder', album);
  const question = await app.page('/blank.html', 'Upload 2 files');
  await question.run(CALM);
  await question.click('text=Upload');
  await heard('change folder album/one.png,album/sub/two.txt');
  expect(
    await page.run(`(async () => [
      [...folder.files].map((file) => [file.name, file.size]),
      (await new Response(new FormData(sent)).text()).match(/filename="[^"]*"/g),
      await folder.files[1].text(),
      folder.outerHTML.includes('multiple'),
    ])()`),
  ).toEqual([
    [
      ['one.png', 3],
      ['two.txt', 4],
    ],
    ['filename="album/one.png"', 'filename="album/sub/two.txt"'],
    'two!',
    false,
  ]);

  await page.run("folder.value = ''; log.textContent = ''");
  const data = { items: [], files: [album], dragOperationsMask: 1 };
  const place = await page.find('#folder');
  for (const type of ['dragEnter', 'dragOver', 'drop'])
    await page.send('Input.dispatchDragEvent', { type, ...place, data });
  await heard('change folder album/');
  expect(await page.run('[...folder.files].map((file) => file.webkitRelativePath).sort()')).toEqual([
    'album/one.png',
    'album/sub/two.txt',
  ]);
});

test('a running upload is not ended without a question, and a file that has arrived is not missed', async () => {
  const app = await sharedApp('https://alpha.test/fields');
  const frame = await app.window();
  const page = await app.tab('/fields');
  const file = join(app.home, 'letter.txt');
  writeFileSync(file, 'Dear all');
  await page.click('#files');
  const chooser = await app.question();
  await chooser.click('#name');
  await chooser.type(`${file}\n`);
  await page.until('files.files.length === 1');
  await until(() => asks(page, 'quibWouldMiss'), 'a page that would miss the file');
  expect(await asks(page, 'quibMinds')).toBe(false);

  const send = (address: string) =>
    page.run(`{
      const body = new FormData();
      body.append('letter', files.files[0]);
      globalThis.sending = new AbortController();
      globalThis.sent = fetch('${address}', { method: 'POST', body, signal: sending.signal }).then((answer) => answer.ok, () => false);
      void 0;
    }`);
  await send('/never');
  await until(() => asks(page, 'quibMinds'), 'a page that minds');
  await page.press('F5');
  await frame.until("document.querySelector('.page-dialog')?.innerText.startsWith('Reload this page?')");
  await frame.hasKeyboard();
  await frame.press('Enter');
  await frame.until("!document.querySelector('.page-dialog')");
  await page.run('sending.abort()');
  await until(async () => !(await asks(page, 'quibMinds')), 'a page that no longer minds');
  expect(await asks(page, 'quibWouldMiss')).toBe(true);

  await send('/echo');
  expect(await page.run('sent')).toBe(true);
  await until(async () => !(await asks(page, 'quibWouldMiss')), 'a page that misses nothing');
});

test('files that wait in a list of the page are missed until it has sent them', async () => {
  const app = await sharedApp('https://alpha.test/fields');
  const page = await app.tab('/fields');
  const files = ['garden.png', 'kitchen.png'].map((name) => join(app.home, name));
  for (const file of files) writeFileSync(file, 'a photo');
  await page.run(`document.body.innerHTML = '<p id="list">Drop photos here</p>';
    list.ondragover = (event) => event.preventDefault();
    list.ondrop = (event) => {
      event.preventDefault();
      globalThis.photos = [...event.dataTransfer.files];
      list.textContent = photos.map(({ name }) => name).join();
    }; 0`);
  const place = await page.find('#list');
  for (const type of ['dragEnter', 'dragOver', 'drop'])
    await page.send('Input.dispatchDragEvent', {
      type,
      ...place,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  await page.until("list.textContent === 'garden.png,kitchen.png'");
  await until(() => asks(page, 'quibWouldMiss'), 'a page that would miss the photos');
  await page.run(`{
    const body = new FormData();
    for (const photo of photos) body.append('photo', photo.slice(), photo.name); // many pages send copies
    fetch('/echo', { method: 'POST', body });
  }`);
  await until(async () => !(await asks(page, 'quibWouldMiss')), 'a page that misses nothing');
});

/** What the page's answer would be if it were closed with its tab or its window. */
async function asks(page: Page, question: 'quibMinds' | 'quibWouldMiss'): Promise<boolean> {
  const { executionContextId: contextId } = await page.send('Page.createIsolatedWorld', {
    frameId: page.targetId,
    worldName: HOST_WORLD,
  });
  const { result } = await page.send('Runtime.evaluate', { contextId, expression: `${question}(null)` });
  return result.value as boolean;
}
