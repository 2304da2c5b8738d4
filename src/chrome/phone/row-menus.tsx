/** The menus of apps, tabs and sections on a phone: only what its app can carry out. */
import { host } from '#host';
import { BookOpen, Folder, FolderMinus, MessageSquare, Plus, Trash2, X } from 'lucide-react';
import type { ChromeTab } from '../../shared/records.ts';
import { closeTab, dockOf, moveTabToGroup } from '../state/app-model.ts';
import type { CommandContext } from '../state/command.ts';
import { tabById } from '../state/store-context.ts';
import type { ChromeState } from '../state/types.ts';
import { type MenuItem, sections } from '../ui/overlay/index.ts';
import { sectionModeMenuItems } from '../ui/use-sections.ts';
import { groupChatMenuItems } from '../frame/menus/chat-menu.tsx';
import type { TabSection } from '../frame/tab-lines.ts';

/**
 * Builds the menu rows of apps, tabs and sections from the state at hand, while the work waits
 * until a row is picked. The pick brings a context of its own, and the actions written here use
 * its state rather than the one the rows were built from. Removing an app speaks to the phone's
 * app directly, whereas the rows of a tab go through dispatch or a named command.
 */
export const appMenuItems = (_: ChromeState, appId: string): MenuItem[] => [
  {
    id: 'close-app',
    label: 'Remove',
    icon: <Trash2 />,
    danger: true,
    run({ state: { tabs, apps } }) {
      for (const { id, app } of tabs) if (app === appId) host.phone?.tell('close-tab', { id });
      // The app goes by being left out of the new order: with apps a, b and c, removing b sends
      // [a, c].
      host.phone?.tell('reorder-apps', { ids: apps.map(({ id }) => id).filter((id) => id !== appId) });
    },
  },
];

/**
 * The tab's own group is skipped among the targets and gives a row for leaving it instead. With
 * groups g1 and g2, a tab in g1 can move to g2 or leave; a tab in no group can move to either and
 * has no row for leaving.
 */
export function tabMenuItems(state: ChromeState, { id: tabId, group: own }: ChromeTab): MenuItem[] {
  /** Does nothing if the tab is gone by then. */
  const on = (act: (context: CommandContext) => unknown) => ({
    // Looks among the tabs at the time of the pick, since the tab may have closed while the menu
    // was open.
    run: (context: CommandContext) => tabById(context.state.tabs, tabId) && act(context),
  });
  // A null group takes the tab out of its group. The state here is the one at the pick and hides
  // the outer one.
  const moveTo = (group: string | null) =>
    on(({ state, dispatch }) => dispatch(moveTabToGroup(dockOf(state), tabId, group)));
  return sections(
    [
      { id: 'reader', label: 'Reader mode', icon: <BookOpen />, ...on(({ run }) => run('reader', tabId)) },
      {
        id: 'discuss-chat',
        label: 'Discuss in Quib Chat…',
        icon: <MessageSquare />,
        ...on(({ run }) => run('share-chat', tabId)),
      },
    ],
    groupOf(state, own).flatMap(groupChatMenuItems),
    [
      {
        id: 'group:new',
        label: 'Create new group…',
        icon: <Plus />,
        ...on(({ dispatch }) => dispatch({ ui: { groupDialog: { mode: 'new', tabId } } })),
      },
      ...state.groups
        .filter(({ id }) => id !== own)
        .map(({ id, title }) => ({
          id: `group:${id}`,
          label: `Move to ${title || 'group'}`,
          icon: <Folder />,
          ...moveTo(id),
        })),
      ...(own ? [{ id: 'group:none', label: 'Remove from group', icon: <FolderMinus />, ...moveTo(null) }] : []),
    ],
    [
      {
        id: 'close-tab',
        label: 'Close tab',
        icon: <X />,
        danger: true,
        ...on(({ state, dispatch }) => dispatch(closeTab(dockOf(state), tabId))),
      },
    ],
  );
}

/** The menu of a section. A group can't be renamed or deleted here, since the app has no call for that. */
export const sectionMenuItems = (state: ChromeState, { key, mode }: TabSection): MenuItem[] =>
  sections(groupOf(state, key).flatMap(groupChatMenuItems), sectionModeMenuItems(key, mode));

/**
 * A list instead of a single group, so that callers can flatMap over it without a check. It is
 * empty for a null id and for a group that no longer exists.
 */
const groupOf = ({ groups }: ChromeState, id: string | null) => groups.filter((group) => group.id === id);
