/** Everything that the browser can be told to do, in the order in which the palette lists it. */
import { accountCommands } from './account.tsx';
import type { Command } from '../state/command.ts';
import { layoutCommands } from './layout.tsx';
import { navigationCommands } from './navigation.ts';
import { panelCommands } from './panels.ts';
import { tabCommands } from './tabs.ts';
import { toolCommands } from './tools.tsx';
import { viewCommands } from './view.tsx';

export const COMMANDS: Command[] = [
  ...tabCommands,
  ...navigationCommands,
  ...layoutCommands,
  ...panelCommands,
  ...toolCommands,
  ...viewCommands,
  ...accountCommands,
];

const byName = new Map(COMMANDS.map((command) => [command.name, command]));
export const commandNamed = (name: string): Command | undefined => byName.get(name);
