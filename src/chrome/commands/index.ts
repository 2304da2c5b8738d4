/** Everything that the browser can be told to do, in the order in which the palette lists it. */
import { useCallback } from 'react';
import { useDispatch, useGetState } from '../state/store-context.ts';
import { accountCommands } from './account.tsx';
import type { Command, CommandContext, RunCommand } from './command.ts';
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

/** Reads the newest state when it is called, so the function stays the same for the life of the page. */
export function useCommandContext(): () => CommandContext {
  const getState = useGetState();
  const dispatch = useDispatch();
  return useCallback(() => {
    const context = (): CommandContext => ({ state: getState(), getState, dispatch, run });
    const run: RunCommand = (name, argument) => {
      const command = byName.get(name);
      if (command && !command.unless?.(getState())) void command.run?.(context(), argument);
    };
    return context();
  }, [getState, dispatch]);
}

export function useCommand(): RunCommand {
  const context = useCommandContext();
  return useCallback((name, argument) => context().run(name, argument), [context]);
}
