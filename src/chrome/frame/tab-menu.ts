/*
 * Builds the item lists of two menus, one for a single tab and one for a section of tabs. The
 * items written here carry ids and labels but no handlers, so whoever opens the menu must act on
 * the chosen id. Entries that don't apply are left out by handing `sections` an empty list or by
 * spreading an empty array.
 */
import type { ChromeTab } from '../../shared/records.ts';
import { paneOf } from '../../shared/split.ts';
import { verdicts } from '../state/pwa-verdict-cache.ts';
import type { ChromeState } from '../state/types.ts';
import { groupChatMenuItems } from '../ui/group-icon.tsx';
import { type MenuItem, sections } from '../ui/overlay/index.ts';
import { sectionModeMenuItems } from '../ui/use-sections.ts';
import type { TabSection } from './tab-lines.ts';

/**
 * Decides whether the group chat items may appear: a private window or one with a profile gets
 * none.
 */
const isShared = ({ privateWindow, profile }: Pick<ChromeState, 'privateWindow' | 'profile'>) =>
  !privateWindow && !profile;

export function tabMenuItems(state: ChromeState, tab: ChromeTab): MenuItem[] {
  // `toSorted` returns a copy, so the array in the state keeps its own order.
  const groups = state.groups.toSorted((a, b) => a.order - b.order);
  // Undefined when the tab has no group or its id matches none. The move list skips this group, so
  // a tab isn't offered a move to where it already is.
  const own = groups.find((group) => group.id === tab.group);
  return sections(
    verdicts().verdictFor(tab.url)?.pwa ? [{ id: 'make-app', label: 'Make this an app' }] : [],
    [
      { id: 'reader', label: 'Reader mode' },
      { id: 'print', label: 'Print…', accel: '⌘P' },
      { id: 'discuss-chat', label: 'Discuss in Quib Chat…' },
    ],
    state.split
      ? [
          { id: 'make-primary', label: 'Make primary' },
          ...(paneOf(state, tab.id) ? [{ id: 'swap-panes', label: 'Swap panes' }] : []),
        ]
      : [],
    own && isShared(state) ? groupChatMenuItems(own) : [],
    [
      { id: 'group:new', label: 'Create new group…' },
      ...groups
        .filter((group) => group !== own)
        .map((group) => ({ id: `group:${group.id}`, label: `Move to ${group.title || 'group'}` })),
      ...(tab.group ? [{ id: 'group:none', label: 'Remove from group' }] : []),
    ],
    [
      ...(tab.id !== state.activeTabId && !tab.hibernated ? [{ id: 'hibernate', label: 'Hibernate tab' }] : []),
      { id: 'open-split', label: 'Open in split view' },
      { id: 'open-new-window', label: 'Open in new window' },
      { id: 'site-perms', label: 'Site permissions…' },
      { id: 'clear-data', label: 'Clear site data…' },
    ],
    [{ id: 'close-tab', label: 'Close tab', danger: true }],
  );
}

export function sectionMenuItems(state: ChromeState, { group, mode }: TabSection): MenuItem[] {
  // Offered with or without a group, while edit and delete need one.
  const hibernate = { id: 'hibernate-all', label: 'Hibernate all tabs' };
  return sections(
    group && isShared(state) ? groupChatMenuItems(group) : [],
    group
      ? [hibernate, { id: 'edit', label: 'Edit group…' }, { id: 'delete', label: 'Delete group', danger: true }]
      : [hibernate],
    sectionModeMenuItems(mode),
  );
}
