import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CALM } from './harness/app.ts';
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

  const chooser = await choose('#file', join(album, 'gone.png'));
  await chooser.until("problem.textContent.includes('no file')");
  await chooser.press('Escape');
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
});
