/** A window's tab model on its way into the dock that all windows of its identity share. */
import type { SessionWrite } from '../../shared/records.ts';
import { dockScopeFor, pruneTabThumbs } from '../dock/index.ts';
import { type CommandBlock, fields } from './block.ts';

export const sessionCommands: CommandBlock = (context, command, args) => {
  if (command !== 'set-session') return undefined;
  const session = fields(args) as SessionWrite;
  if (!Array.isArray(session.tabs) || session.tabs.length === 0) return null; // a window that has nothing yet
  const scope = dockScopeFor(context);
  const { tabs } = scope.current;
  const reply = scope.write(context.shellContentsId, session);
  if (scope.current.tabs.length < tabs.length) pruneTabThumbs(context, scope.current.tabs.map(({ id }) => id));
  return reply;
};
