import { expect, test } from 'vitest';
import { spellingOf } from './suggest.ts';

test.each([
  ['recieve', 'receive'],
  ['definately', 'definitely'],
  ['Tommorow', 'Tomorrow'],
  ['Definately', 'Definitely'],
  ['Jaunary', 'January'],
  ['Febuary', 'February'],
  ['teh', 'the'],
  ['alot', 'a lot'],
  ['didnt', "didn't"],
  ['xqzwvk', undefined],
])('the first suggestion for "%s" is "%s"', (word, first) => {
  const before = /^[A-Z]/.test(word) ? 'I see. ' : 'I see ';
  const found = spellingOf({ word, before, after: ' what you mean to say' }, () => false);
  expect(found?.[0]).toBe(first);
  expect(found).not.toBeNull();
});

test.each([
  ['colour'],
  ['color'],
  ['it’s'],
  ["didn't"],
  ['Monday'],
  ['London'],
  ['Alice'],
  ['Jane'],
  ['iPhone'],
  ['HTML'],
  ['quibnet'],
  ['hafen', ' hat die Fähre noch vor dem Mittag verlassen'],
])('"%s" is not corrected', (word, after = '') => {
  expect(spellingOf({ word, before: 'To ', after }, (own) => own === 'quibnet')).toBeNull();
});
