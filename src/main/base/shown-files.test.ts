/*
 * Writes small files into a temporary folder and checks how `isShownInTab` judges them by name, by
 * content, and when a path can't be read as a file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isShownInTab } from './shown-files.ts';

test('a tab shows pictures, films, sounds, and anything that is text, but no other files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'shown-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const shown = async (name: string, content: string) => {
    writeFileSync(join(folder, name), content);
    return isShownInTab(join(folder, name));
  };
  // The NUL byte would make these count as binary, so `true` proves that the name alone decided,
  // in capitals too.
  for (const name of ['plan.SVG', 'beach.jpg', 'film.webm', 'song.mp3', 'paper.pdf', 'data.json', 'page.html'])
    expect([name, await shown(name, '\0')]).toEqual([name, true]);
  expect(await shown('letter.md', '# Hello')).toBe(true);
  expect(await shown('letter.docx', 'PK\x03\x04\x14\0')).toBe(false);
  // There is no NUL here, yet the font is refused: its listed type comes before its content.
  expect(await shown('type.woff2', 'wOF2')).toBe(false);
  expect(await isShownInTab(join(folder, 'gone.txt'))).toBe(false);
  expect(await isShownInTab(folder)).toBe(false);
});
