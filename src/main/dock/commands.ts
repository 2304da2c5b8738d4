/** A window's tab model on its way into the dock that all windows of its identity share, and its newest visits. */
import type { SessionWrite } from '../../shared/records.ts';
import { dockScopeFor, pruneTabThumbs } from './index.ts';
import { commandBlock } from '../shell/block.ts';

const STORED_AFTER_MS = 120_000;

export const sessionCommands = commandBlock({
  'set-session': (context, session) => {
    if (!Array.isArray(session.tabs) || session.tabs.length === 0) return null; // a window that has nothing yet
    const scope = dockScopeFor(context);
    const { tabs } = scope.current;
    const reply = scope.write(context.shellContentsId, session as SessionWrite);
    if (scope.current.tabs.length < tabs.length)
      pruneTabThumbs(
        context,
        scope.current.tabs.map(({ id }) => id),
      );
    return reply;
  },
  'keep-visits': (context, { changes }) => {
    if (!Array.isArray(changes)) return null;
    const recent = context.visits.filter(({ at }) => at > Date.now() - STORED_AFTER_MS);
    context.visits = [...recent, ...(changes as typeof recent)];
    return null;
  },
});
