/**
 * How all parts of the frame run commands. Commands open panels and dialogs, so they are in a higher layer; panels and dialogs get them
 * through context.
 */
import { createContext, useCallback, useContext } from 'react';
import type { Command, CommandContext, RunCommand } from './command.ts';
import { useDispatch, useGetState } from './store-context.ts';

export const CommandNamed = createContext<(name: string) => Command | undefined>(() => undefined);

/** Reads the newest state when called, so the function stays the same for the life of the page. */
export function useCommandContext(): () => CommandContext {
  const getState = useGetState();
  const dispatch = useDispatch();
  const commandNamed = useContext(CommandNamed);
  return useCallback(() => {
    const context = (): CommandContext => ({ state: getState(), getState, dispatch, run });
    const run: RunCommand = (name, argument) => {
      const command = commandNamed(name);
      if (command && !command.unless?.(getState())) void command.run?.(context(), argument);
    };
    return context();
  }, [getState, dispatch, commandNamed]);
}

export function useCommand(): RunCommand {
  const context = useCommandContext();
  return useCallback((name, argument) => context().run(name, argument), [context]);
}
