import type { CommandAnswer, CommandArguments, VantleCommand } from '../../shared/bridge/vantle-commands.ts';

/** The answer, or null when the main process failed or is not there. For acting without reading the answer use `tell`. */
export async function ask<Command extends VantleCommand>(
  command: Command,
  ...args: CommandArguments<Command>
): Promise<CommandAnswer<Command> | null> {
  try {
    return (await vantle.invoke(command, ...args)) ?? null;
  } catch {
    return null;
  }
}
