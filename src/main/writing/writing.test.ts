/*
 * Checks two ends of the feature: offering stored text to a window once the keyring opens, and
 * forming what is copied from the fields. The first test runs against a started main process with
 * a letter already on disk, the second calls `asCopied` directly.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { asCopied } from './copied.ts';
import { writing } from './index.ts';

const url = 'https://alpha.test/letter';

test('a page that opens before the keyring is unlocked still offers what was typed there', async () => {
  await using main = startMain();
  const { secrets } = main.platform;
  // `closed` makes the store count `t1` among the tabs that can be reopened, so a save keeps the
  // letter even if no such tab is known.
  const unsaved = [
    { tabId: 't1', url, closed: 'entry', fields: [{ called: '', id: '', label: '', text: 'Dear Ada' }] },
  ];
  const sealed = Buffer.from(secrets.encrypt(JSON.stringify({ unsaved }))).toString('base64');
  writeFileSync(join(main.userData, 'letters.json'), JSON.stringify({ sealed }));
  const { promise: opened, resolve } = Promise.withResolvers<void>();
  // The letter is encrypted above while the keyring still works. From here it counts as locked,
  // and the store skips reading without marking the file as read, so a later call can try again.
  Object.assign(secrets, { available: false, opened });
  await writing.start!(main.shell, {} as never);
  const window = await main.open();
  const page = main.platform.guest(window);
  vi.spyOn(page, 'call').mockResolvedValue({ isThere: false, fields: [] } as never);
  await page.load(url);
  await main.ask(window, 'tab-page', { tabId: 't1', webContentsId: page.id });
  // Availability has to change before the promise resolves, or whoever waits for it would still
  // find the keyring locked.
  Object.assign(secrets, { available: true });
  resolve();
  const texts = [{ tabId: 't1', words: 'Dear Ada', canRestore: false, isElsewhere: false }];
  await vi.waitFor(() => expect(window.contents.sent).toContainEqual(['vantle:unsaved-texts', texts]));
});

test('one text is copied as it is, several fields with their labels, and rich text also as such', () => {
  const note = { called: '', id: '', label: 'Note', text: '1 < 2' };
  const letter = { called: '', id: '', label: 'Text', text: 'Dear Ada', markup: 'Dear <b>Ada</b>' };
  expect(asCopied([note])).toEqual({ text: '1 < 2' });
  expect(asCopied([letter])).toEqual({ text: 'Dear Ada', markup: 'Dear <b>Ada</b>' });
  // Plain text is escaped when it joins rich text, so `1 < 2` becomes `1 &lt; 2`, while existing
  // markup goes in unchanged.
  expect(asCopied([note, letter])).toEqual({
    text: 'Note: 1 < 2\nDear Ada',
    markup: '<div>Note: 1 &lt; 2</div><div>Dear <b>Ada</b></div>',
  });
});
