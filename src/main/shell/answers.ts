/** How a capability answers what the chrome page asks. */
import type { BRIDGE_ROUTES } from '../../shared/bridge/bridge-port-protocol.ts';
import type { AnswerOf, Confirmed, Received } from '../../shared/bridge/declared.ts';
import type { CommandAnswer, VANTLE_COMMANDS, VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { ShellWindowContext } from './context.ts';

/** If it throws, the chrome page gets a failed reply. `whole` is the raw argument, for commands whose argument is not a record. */
type Answer<Entry> = (
  context: ShellWindowContext,
  sent: Received<Entry>,
  whole: unknown,
) => AnswerOf<Entry> | Promise<AnswerOf<Entry>>;

/**
 * What to name in the prompt besides its fixed text, such as a file; or `answer` if there is nothing to ask about; or null to ask without a
 * name.
 */
export type ToConfirm<Given = unknown> = { names?: string } | { answer: Given } | null;

/** For commands declared as confirmed: the dispatcher calls `question`, asks the user, and then calls `confirmed`. */
type ConfirmedAnswer<Entry> = {
  question(
    context: ShellWindowContext,
    sent: Received<Entry>,
  ): ToConfirm<AnswerOf<Entry>> | Promise<ToConfirm<AnswerOf<Entry>>>;
  confirmed: Answer<Entry>;
};

type Answers<Table> = {
  readonly [Name in keyof Table]?: Table[Name] extends Confirmed ? ConfirmedAnswer<Table[Name]> : Answer<Table[Name]>;
};
export type Commands = Answers<typeof VANTLE_COMMANDS>;
export type Routes = Answers<Omit<typeof BRIDGE_ROUTES, 'vantle:invoke'>>;

/** What a command receives, and what it must return. */
export type Sent<Command extends VantleCommand> = Received<(typeof VANTLE_COMMANDS)[Command]>;
export type { CommandAnswer };

/** The value as a record; empty if it isn't one. */
export const fields = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
