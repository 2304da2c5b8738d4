/*
 * Sends single key presses through the shortcut tables and compares the resulting command, where
 * null means that the press has none there. Two tables of cases cover `keyToCommand`, and the test
 * between them covers `habitualCommand`.
 */
import { expect, test } from 'vitest';
import { habitualCommand, keyToCommand } from './keys.ts';

// "Ctrl+constructor" must give null: a plain lookup would find the member that every object
// inherits, so the code asks for own keys.
test.each([
  ['Ctrl+t', 'new-tab'],
  ['Ctrl+Shift+T', 'reopen-closed-tab'],
  ['Meta+w', 'close-tab'],
  ['Ctrl+f', 'find'],
  ['Meta+Ctrl+f', 'fullscreen'],
  ['Ctrl+Shift+{', 'prev-tab'],
  ['Ctrl+Shift+Escape', 'toggle-task-manager'],
  ['Ctrl+Tab', 'next-tab'], // also in pages that use all keys themselves, such as readers of e-books
  ['Ctrl+Shift+K', null],
  ['t', null],
  ['Ctrl+constructor', null],
])('%s', (keys, command) => {
  const parts = keys.split('+');
  expect(
    keyToCommand({
      key: parts.at(-1)!,
      metaKey: parts.includes('Meta'),
      ctrlKey: parts.includes('Ctrl'),
      shiftKey: parts.includes('Shift'),
    }),
  ).toBe(command);
});

test('familiar shortcuts work as in other browsers, but not where they would move the caret', () => {
  const key = { key: 'ArrowLeft', metaKey: false, ctrlKey: false, shiftKey: false, altKey: true };
  expect([
    habitualCommand(key, false),
    habitualCommand(key, true),
    habitualCommand({ ...key, altKey: false }, false),
  ]).toEqual(['back', null, null]);
});

// "ü" is a Latin letter, so it keeps its name although its code, 219, stands for "[".
test.each([
  ['\u0446', 87, 'close-tab'], // Russian
  ["'", 87, 'close-tab'], // Hebrew
  ['\u0445', 219, 'back'],
  [',', 188, 'open-settings'],
  ['\u00fc', 219, null], // German
])('Ctrl+%s with the code %i is the shortcut of its Latin letter', (key, keyCode, command) => {
  expect(keyToCommand({ key, keyCode, ctrlKey: true, metaKey: false, shiftKey: false })).toBe(command);
});
