/**
 * Every command that the chrome page may send to the main process. The chrome page, the bridge script and the main process are
 * built from this one table and refuse whatever is not in it.
 */
import type { AnswerOf, ArgumentsOf } from './declared.ts';
import { joined } from './rooms.ts';

export const VANTLE_COMMANDS = joined('commands');

export type VantleCommand = keyof typeof VANTLE_COMMANDS;
export type CommandArguments<Command extends VantleCommand> = ArgumentsOf<(typeof VANTLE_COMMANDS)[Command]>;
export type CommandAnswer<Command extends VantleCommand> = AnswerOf<(typeof VANTLE_COMMANDS)[Command]>;

export function isVantleCommand(text: string): text is VantleCommand {
  return Object.hasOwn(VANTLE_COMMANDS, text);
}
