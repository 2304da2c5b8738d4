/** A window's tab model on its way into the dock that all windows of its identity share. */
import type { SessionWrite } from '../../shared/records.ts';
import { dockScopeFor, pruneTabThumbs } from '../dock/index.ts';
import { commandBlock } from './block.ts';

export const sessionCommands = commandBlock({
  'set-session': (context, session) => {
    if (!Array.isArray(session.tabs) || session.tabs.length === 0) return null; // a window that has nothing yet
    const scope = dockScopeFor(context);
    const { tabs } = scope.current;
    const reply = scope.write(context.shellContentsId, session as SessionWrite);
    if (scope.current.tabs.length < tabs.length) pruneTabThumbs(context, scope.current.tabs.map(({ id }) => id));
    return reply;
  },
});
