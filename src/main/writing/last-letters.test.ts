import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { LastLetters } from './last-letters.ts';

function letters(tabs = ['t1', 't2']) {
  const folder = mkdtempSync(join(tmpdir(), 'letters-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'letters.json');
  const secrets = {
    available: true,
    backend: 'test',
    encrypt: (text: string) => Buffer.from(text),
    decrypt: (bytes: Uint8Array) => Buffer.from(bytes).toString(),
  };
  return { file, open: () => new LastLetters(file, secrets, (tabId) => tabs.includes(tabId)) };
}
const fields = [{ called: 'textarea', id: 'note', label: 'Note', text: 'Dear Ada' }];

test('what was being typed is there after the next start, also for a closed tab that is reopened', () => {
  const { open } = letters(['t1']);
  const before = open();
  before.keep({ tabId: 't1', url: '/note', fields, isOpen: true });
  before.keep({ tabId: 'closed', url: '/mail', fields, isOpen: true });
  before.keep({ tabId: 'gone', url: '/other', fields, isOpen: true });
  before.closing('closed', 'entry');
  before.signedIn('mail.alpha.test', 'ann');
  // Saving is delayed by two seconds, so the second store finds the letters only if closing writes
  // what is still pending.
  before.close();

  const after = open();
  expect(after.membersOf('alpha.test')).toEqual({ 'mail.alpha.test': 'ann' }); // the next one to sign in must not find her text
  expect(after.lostBy('t1')).toEqual([{ tabId: 't1', url: '/note', fields }]);
  after.reopen('t2', 'entry');
  // The entry leads from `closed` to `t2`, and the letter moves along. `t2` is not among the open
  // tabs here, so the letter outlasts the save only because `reopen` records `t2` under that
  // entry.
  expect(after.lostBy('t2')).toMatchObject([{ url: '/mail' }]);
  // This has to come after `reopen`: reading alone does not sift the letters, but the save in
  // there drops those whose tab is neither open nor closed with an entry.
  expect(after.lostBy('gone')).toEqual([]);
  after.close();
});

test.each([
  [
    'a list',
    [['t1', { url: '/note', fields: [{ called: 'textarea', id: 'note', at: 0, value: 'Dear Ada' }] }]],
    undefined,
  ],
  [
    'a record',
    { letters: [['t1', { url: '/note', fields: [], windowId: '1' }]], members: [['alpha.test', 'ann']] },
    { 'alpha.test': 'ann' },
  ],
])('what older versions have stored as %s is no obstacle', (_form, content, members) => {
  const { file, open } = letters();
  writeFileSync(file, JSON.stringify({ sealed: Buffer.from(JSON.stringify(content)).toString('base64') }));
  const after = open();
  expect(after.lostBy('t1')).toEqual([]);
  expect(after.membersOf('alpha.test')).toEqual(members);
  after.close();
});
