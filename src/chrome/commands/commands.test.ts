import { expect, test } from 'vitest';
import { shortcutCommands } from '../../shared/keys.ts';
import { COMMANDS, commandNamed } from './index.ts';

test('each key leads to a command, and no two commands share a name', () => {
  expect(shortcutCommands().filter((name) => !commandNamed(name))).toEqual([]);
  expect(new Set(COMMANDS.map(({ name }) => name)).size).toBe(COMMANDS.length);
});
