/*
 * Passes sources, imports and keys as literals to `forgotten`, so its defaults never read the real
 * tree. Expected messages are patterns, but their number and order must match exactly.
 */
import { expect, test } from 'vitest';
import { forgotten } from './lists.ts';

const rooms = 'src/shared/bridge/rooms.ts';
const named = { file: 'src/shared/bridge/downloads.ts', text: 'export const downloadsBridge = {};' };
/**
 * Its import comes from src/main/notes, not from rooms.ts, so it still counts as unlisted.
 */
const unnamed = { file: 'src/shared/bridge/notes.ts', text: 'export const notesBridge = {};' };
/**
 * Has the path of a bridge file but no exported `…Bridge` constant, so no list has to name it.
 */
const rules = { file: 'src/shared/bridge/declared.ts', text: 'export const request = 1;' };
const commands = { file: 'src/chrome/commands/tabs.ts', text: "[{ name: 'new-tab', run }]" };
const dialog = { file: 'src/chrome/dialogs/notes.tsx', text: 'export function Notes() {}' };

test.each([
  ['what its list names, and what is no record', [named, rules], [{ from: rooms, to: named.file }], [], []],
  [
    'a bridge file that is used but not listed',
    [unnamed],
    [{ from: 'src/main/notes/index.ts', to: unnamed.file }],
    [],
    [/^src\/shared\/bridge\/notes\.ts is forgotten: name it in ROOMS/],
  ],
  ['a dialog that nobody opens', [dialog], [], [], [/^src\/chrome\/dialogs\/notes\.tsx is forgotten: .* DIALOGS/]],
  ['a key without a command', [commands], [], ['new-tab', 'note'], [/^A key in src\/shared\/keys\.ts means "note"/]],
])('%s', (_, sources, imports, keys, said) =>
  expect(forgotten(sources, imports, keys)).toEqual(said.map((line) => expect.stringMatching(line))),
);
