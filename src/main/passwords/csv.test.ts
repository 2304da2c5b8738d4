import { expect, test } from 'vitest';
import { readCsvLogins } from './csv.ts';
import { whileBusy } from '../../shared/testing/while-busy.ts';

const read = (text: string) => readCsvLogins(Buffer.from(text));
const logins = (text: string) => {
  const found = read(text);
  if (typeof found === 'string') throw new Error(found);
  const { credentials, ...rest } = found;
  return {
    ...rest,
    logins: credentials.map(({ origin, username, password, title }) => [origin, username, password, title]),
  };
};

test('exports from common browsers are read, whatever their columns', () => {
  const row = ['https://a.example', 'ann', 'pw'];
  expect(logins('\uFEFFname,url,username,password,note\r\nA,https://a.example/login,ann,pw,\r\n')).toEqual({
    source: 'Chrome CSV',
    total: 1,
    rejected: 0,
    logins: [[...row, 'A']],
  });
  const firefox =
    '"url","username","password","httpRealm","formActionOrigin","guid","timeCreated","timeLastUsed","timePasswordChanged"\n' +
    '"https://a.example","ann","pw",,"https://a.example","{1}","1","2","3"';
  expect(logins(firefox)).toMatchObject({ source: 'Firefox CSV', logins: [[...row, '']] });
  expect(logins('Title,URL,Username,Password,Notes,OTPAuth\nA,https://a.example/,ann,pw,,')).toMatchObject({
    source: 'Safari CSV',
    logins: [[...row, 'A']],
  });
});

test('quotes, commas, and line breaks are read correctly, and invalid rows are skipped', () => {
  const { logins: found, ...counts } = logins(
    [
      'name,url,username,password',
      'A,https://a.example,ann,"p""w, with\r\na break "',
      'A,https://a.example,bob, spaced ',
      '',
      'open line,http://b.example,ann,pw',
      'app,android://key@b.example/,ann,pw',
      'no password,https://c.example,ann,',
      'too few,https://d.example',
      'stray,https://e.example,ann,p"w',
      'B,https://f.example,ann,"never closed',
      'C,https://g.example,,"last"',
    ].join('\n'),
  );
  expect(found).toEqual([
    ['https://a.example', 'ann', 'p"w, with\r\na break ', 'A'],
    ['https://a.example', 'bob', ' spaced ', 'A'],
    ['https://g.example', '', 'last', 'C'],
  ]);
  expect(counts).toMatchObject({ total: 9, rejected: 6 });
});

test('up to 5,000 logins are read, and larger files are rejected', () => {
  const file = (count: number) =>
    `name,url,username,password\n${Array.from({ length: count }, (_, at) => `S,https://s${at}.example,ann,"p${at}"\n`).join('')}`;
  expect(logins(file(5000)).logins.length).toBe(5000);
  expect(read(file(5001))).toBe('too-many-rows');
});

test.each([
  ['too-large', Buffer.alloc(4 * 1024 * 1024 + 1, 'x')],
  ['encrypted-store', Buffer.from('SQLite format 3\0')],
  ['binary', Buffer.from([0xff, 0xfe, 0x41])],
  ['binary', Buffer.from('name\0')],
  ['unsupported', Buffer.from('{"logins":[]}')],
  ['unsupported', Buffer.from('')],
  ['no-valid-rows', Buffer.from('name,url,username,password\nA,http://a.example,ann,pw')],
])('a file that is not an export is rejected as %s', (code, file) => expect(readCsvLogins(file)).toBe(code));

test('a file full of quotes does not block the browser', () => {
  const started = performance.now();
  for (const piece of ['"', '"a', '"""a\n', 'a""\n', '","']) read(`url,username,password\n${piece.repeat(30_000)}`);
  expect(performance.now() - started).toBeLessThan(whileBusy(1000));
});
