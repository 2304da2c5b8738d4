import type { VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { ShellWindowContext } from '../shell/context.ts';

/**
 * Answers some of the chrome page's commands. `undefined` passes the command on to the next block, so a command that only
 * acts answers null. An exception reaches the chrome page as a failed reply.
 */
export type CommandBlock = (context: ShellWindowContext, command: VantleCommand, args: unknown) => unknown;

/** The members of a command's argument, whatever the chrome page sent. */
export const fields = (args: unknown): Record<string, unknown> =>
  typeof args === 'object' && args !== null && !Array.isArray(args) ? (args as Record<string, unknown>) : {};
