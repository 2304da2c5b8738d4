import { expect, test } from 'vitest';
import { shortcutCommands } from '../../shared/keys.ts';
import { COMMANDS, commandNamed } from './index.ts';

test('every shortcut belongs to a command, and command names are unique', () => {
  expect(shortcutCommands().filter((name) => !commandNamed(name))).toEqual([]);
  expect(new Set(COMMANDS.map(({ name }) => name)).size).toBe(COMMANDS.length);
});
