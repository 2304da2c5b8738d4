/*
 * Plays several runs of the engine on real SQLite files in a temporary profile, without an engine.
 * Each `endWith` replaces the cookie file by what a run would leave and settles it at once, and
 * `left` reads what the next start would find. The copy stays in the profile between the calls, so
 * each step builds on the ones before and their order matters.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { forgetKeptCookies, settleCookies } from './kept-cookies.ts';
import { MARK, MARK_HOST } from './partition-mark.ts';

const PARTITION = 'persist:default';
let profile: string;
let file: string;
beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), 'kept-'));
  const folder = join(profile, 'Default/Storage/ext/app/37A8EEC1CE19');
  mkdirSync(folder, { recursive: true });
  file = join(folder, 'Cookies');
});
afterEach(() => rmSync(profile, { recursive: true }));

/** What the engine has in its file when it ends. */
function endWith(cookies: Record<string, string>, { version = 24 } = {}): void {
  // Only the engine's file goes. The copy beside it must stay, as it is what the next run is
  // restored from.
  rmSync(file, { force: true });
  using engine = new DatabaseSync(file);
  engine.exec(
    'CREATE TABLE meta(key, value); CREATE TABLE cookies(host_key, name, path, value, UNIQUE(host_key, name, path))',
  );
  engine.prepare("INSERT INTO meta VALUES('version', ?)").run(version);
  for (const [name, value] of Object.entries(cookies))
    engine
      .prepare("INSERT INTO cookies VALUES(?, ?, '/', ?)")
      .run(name in MARKS ? MARK_HOST : `${name}.test`, name, value);
  settleCookies(profile);
}
const MARKS = { [MARK.read]: 1, [MARK.unread]: 1 };

function left(): Record<string, string> {
  using engine = new DatabaseSync(file);
  const rows = engine.prepare('SELECT name, value FROM cookies ORDER BY name').all() as {
    name: string;
    value: string;
  }[];
  return Object.fromEntries(rows.map(({ name, value }) => [name, value]));
}

test('cookies that the engine could not read are back at the next start, unless they are newer or were deleted', () => {
  endWith({ [MARK.read]: '', bank: 'old', mail: 'old', shop: 'old' });
  // The new mail cookie has the same host, name and path as the old one, so the copy's row is
  // ignored.
  endWith({ [MARK.unread]: '', mail: 'new' });
  expect(left()).toEqual({ [MARK.read]: '', bank: 'old', mail: 'new', shop: 'old' });

  forgetKeptCookies(profile, PARTITION, ({ domain }) => domain === 'shop.test');
  endWith({}); // it ended before it had written anything
  expect(left()).toEqual({ [MARK.read]: '', bank: 'old', mail: 'old' });
  // Rows can't be merged between different table versions, so the copy replaces the whole file and
  // the new mail cookie is lost with it.
  endWith({ [MARK.unread]: '', mail: 'new' }, { version: 25 });
  expect(left()).toEqual({ [MARK.read]: '', bank: 'old', mail: 'old' });

  forgetKeptCookies(profile, PARTITION);
  // Without a copy there is nothing to bring back, and just the mark is removed.
  endWith({ [MARK.unread]: '', mail: 'new' });
  expect(left()).toEqual({ mail: 'new' });
});
