import type { Received } from '../../shared/bridge/declared.ts';
import type { CommandAnswer, VANTLE_COMMANDS, VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { ShellWindowContext } from './context.ts';

/**
 * Answers some of the chrome page's commands. `undefined` passes the command on to the next block, so a command that only
 * acts answers null. An exception reaches the chrome page as a failed reply.
 */
export type CommandBlock = (context: ShellWindowContext, command: VantleCommand, args: unknown) => unknown;

export type Sent<Command extends VantleCommand> = Received<(typeof VANTLE_COMMANDS)[Command]>;

/** `whole` is the argument itself, for commands that take no record. */
type Answer<Command extends VantleCommand> = (
  context: ShellWindowContext,
  sent: Sent<Command>,
  whole: unknown,
) => CommandAnswer<Command> | undefined | Promise<CommandAnswer<Command> | undefined>;

export const commandBlock =
  (answers: { readonly [Command in VantleCommand]?: Answer<Command> }): CommandBlock =>
  (context, command, args) =>
    answers[command]?.(context, fields(args), args);

/** The members of a record, whatever it is in truth. */
export const fields = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
