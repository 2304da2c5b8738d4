import { expect, test } from 'vitest';
import { minimizeRemoteSuggestionQuery, sanitizeRemoteSuggestions } from './index.ts';

test('addresses, emails, and text that is not a search are never sent', () => {
  for (const [typed, sent] of [
    ['  lisbon \n trains ', 'lisbon trains'],
    ['what is example.com', 'what is example.com'],
    ['ab', null],
    ['x'.repeat(81), null],
    ['ann@example.com', null],
    ['see https://a.b', null],
    ['example.com/secret', null],
    ['localhost:3000', null],
    ['intranet.local', null],
  ] as const)
    expect(minimizeRemoteSuggestionQuery(typed), typed).toBe(sent);
});

test('at most six distinct suggestions are shown, without invisible characters', () => {
  const given = ['Trains', 'trains', 7, 'tra\u202ems', '', ' a '.repeat(100), 'b', 'c', 'd', 'e'];
  const shown = sanitizeRemoteSuggestions({ suggestions: given });
  expect(shown).toEqual(['Trains', 'trams', ' a '.repeat(100).trim().slice(0, 160), 'b', 'c', 'd']);
  expect(sanitizeRemoteSuggestions('no')).toEqual([]);
});
