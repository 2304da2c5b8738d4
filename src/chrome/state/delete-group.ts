/**
 * A deleted group can be restored for a while. Its tabs stay open, but among all the others, where the user would hardly find them
 * again.
 */
import { dockOf, removeGroup, tabsForGroup } from './app-model.ts';
import { dismissToast, registerLocalToastAction, upsertToast } from './toast-model.ts';
import type { ChromeState, Dispatch } from './types.ts';

/** Closed tabs can also be reopened later, but a deleted group can't. */
const UNDO_MS = 30_000;

export function deleteGroup(state: ChromeState, dispatch: Dispatch, groupId: string): void {
  const group = state.groups.find(({ id }) => id === groupId);
  if (!group) return;
  const members = new Map(tabsForGroup(state, groupId).map((tab) => [tab.id, tab]));
  dispatch(removeGroup(dockOf(state), groupId));
  if (members.size === 0) return;
  const id = `group-delete-${groupId}`;
  registerLocalToastAction(id, (actionId) => {
    dispatch(({ toasts, tabs, groups }) => ({
      toasts: dismissToast(toasts, id),
      ...(actionId === 'undo' && {
        groups: [...groups, group],
        tabs: tabs.map((tab) => {
          const before = tab.group === null && members.get(tab.id);
          return before ? { ...tab, group: groupId, savedUrl: before.savedUrl, savedTitle: before.savedTitle } : tab;
        }),
      }),
    }));
  });
  dispatch(({ toasts }) => ({
    toasts: upsertToast(toasts, {
      id,
      kind: 'info',
      title: 'Group deleted',
      meta: group.title,
      lifetime: 'auto',
      durationMs: UNDO_MS,
      actions: [{ id: 'undo', label: 'Undo', primary: true }],
    }),
  }));
}
