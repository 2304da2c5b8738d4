import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { inPopup, LastLetters } from './last-letters.ts';

test('each window gets back what was typed in its own page of a tab, and a new one what is left', () => {
  const folder = mkdtempSync(join(tmpdir(), 'letters-'));
  const open = () =>
    new LastLetters(
      join(folder, 'letters.json'),
      {
        available: true,
        backend: 'test',
        encrypt: (text) => Buffer.from(text),
        decrypt: (bytes) => Buffer.from(bytes).toString(),
      },
      () => true,
    );
  const letter = (url: string) => ({ url, fields: [] });
  const before = open();
  before.set('t1', 'left', letter('/night'));
  before.set('t1', 'right', letter('/note'));
  before.set('t1', 'closed', letter('/other'));
  before.delete('t1', 'none');
  before.set(inPopup('t1'), 'left', letter('/mail'));
  before.putBehind('t1', letter('/first-page'));
  before.signedIn('mail.alpha.test', 'ann');
  before.close();

  const after = open();
  expect(after.membersOf('alpha.test')).toEqual({ 'mail.alpha.test': 'ann' }); // the next one to sign in must not find her text
  for (const [window, url] of [
    ['right', '/note'],
    ['left', '/night'],
    ['new', '/other'],
  ] as const)
    expect(after.take('t1', window)).toMatchObject({ url });
  expect(after.take('t1', 'newer')).toBeUndefined();
  after.leave('t1', 'left');
  expect(after.take('t1', 'newer')).toMatchObject({ url: '/night' });
  after.closing('t1', 'entry');
  after.reopen('t2', 'entry');
  expect(after.take(inPopup('t2'), 'left')).toMatchObject({ url: '/mail' });
  expect(after.behind('t2', '/first-page')).toMatchObject({ url: '/first-page' });
  after.close();
  rmSync(folder, { recursive: true });
});
