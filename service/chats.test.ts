/*
 * Runs Chats against real SQLite databases, one in a temporary folder and the others in memory.
 * The three signed-in people and their store are shared by the tests, but each test opens its own
 * database, so conversations don't carry over. The checks go through the public methods and
 * compare what different members see of the same conversation.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { Chats } from './chats.ts';
import { type Account, Store } from './store.ts';

const folder = mkdtempSync(join(tmpdir(), 'chats-'));
// The folder is made once but removed after every test, so it exists only for the first one; the
// others use `:memory:`. `force` lets the repeated removal pass when it is already gone.
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const store = new Store('quibnet.test');
const [ada, bob, cleo] = ['Ada', 'Bob', 'Cleo'].map((name) => store.account(store.signIn(name))!) as [
  Account,
  Account,
  Account,
];
const titles = (chats: Chats, who: Account) => chats.all(who).map(({ title, unread }) => [title, unread]);

test('messages between two people are saved, and counted as unread until they are read', () => {
  const file = join(folder, 'chats.sqlite');
  const chats = new Chats(store, file);
  const hear = vi.fn();
  const id = chats.start(ada, [bob.userId]);
  chats.watch(bob, hear);
  const picture = `data:image/jpeg;base64,${Buffer.from('a picture').toString('base64')}`;
  chats.say(ada, id, { text: 'Hello', sent: '1' });
  chats.say(ada, id, { text: '', share: { title: 'A page', url: 'https://a.test/', picture }, sent: '2' });
  // Has the same mark as the line before, so it is not stored: Bob has 2 unread messages below,
  // not 3.
  chats.say(ada, id, { text: 'sent again after a lost answer', sent: '2' });
  expect(hear).toHaveBeenCalled();
  expect(chats.start(bob, [ada.userId])).toBe(id);

  // A second instance on the same file can know only what was written to it, which shows that
  // nothing depends on the first one's memory.
  const later = new Chats(store, file);
  expect([titles(later, ada), titles(later, bob)]).toEqual([
    [
      ['Bob', 0],
      ['Notes to self', 0],
    ],
    [
      ['Ada', 2],
      ['Notes to self', 0],
    ],
  ]);
  const [, page] = later.lines(bob, id);
  expect(page).toMatchObject({ by: ada.userId, share: { title: 'A page' }, hasPicture: true });
  expect(Buffer.from(later.picture(bob, page!.id)!).toString()).toBe('a picture');
  expect(later.picture(cleo, page!.id)).toBeNull();
  expect(() => later.lines(cleo, id)).toThrow('no longer exists');
  later.read(bob, id);
  expect(titles(later, bob)[0]).toEqual(['Ada', 0]);
});

test('a long conversation loads from the end', () => {
  const chats = new Chats(store, ':memory:');
  const id = chats.start(ada, [bob.userId]);
  for (let line = 1; line <= 501; line++) chats.say(ada, id, { text: `${line}`, sent: `${line}` });
  const newest = chats.lines(bob, id);
  expect([newest.length, newest[0]!.text, newest.at(-1)!.text]).toEqual([500, '2', '501']);
  expect(chats.lines(bob, id, newest[0]!.id).map(({ text }) => text)).toEqual(['1']);
});

test('an owner deletes a conversation for everyone, others leave it, and personal notes always stay', () => {
  const chats = new Chats(store, ':memory:');
  const id = chats.start(ada, [bob.userId, cleo.userId], 'Lisbon');
  chats.remove(bob, id);
  expect(titles(chats, bob)).toEqual([['Notes to self', 0]]);
  expect(chats.lines(cleo, id).at(-1)).toMatchObject({ by: null, text: 'Bob left.' });
  // Bob's earlier membership is renewed. He sees lines after id 1, “Bob left.”, so the note about
  // his return, id 2, is all he gets. Notes have no author and don't count as unread.
  chats.change(cleo, id, { add: [bob.userId] });
  expect([titles(chats, bob)[0], chats.lines(bob, id).map(({ text }) => text)]).toEqual([
    ['Lisbon', 0],
    ['Cleo added Bob.'], // and nothing from before
  ]);
  chats.remove(ada, id);
  expect(titles(chats, cleo)).toEqual([['Notes to self', 0]]);
  expect(() => chats.remove(ada, chats.all(ada)[0]!.id)).toThrow('You can’t delete your notes to yourself.');
});
