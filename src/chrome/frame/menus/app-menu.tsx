/*
 * Builds the context menu of a dock app. Labels and disabled states are fixed from the state at
 * opening, whereas each action looks up the app, its tab and its home address again when it runs.
 * Most actions turn the current state into a new one through the app model and dispatch it; a few
 * also reach the page, the desktop host or the cache of verdicts.
 */
import { host } from '#host';
import { AppWindow, Columns2, House, Maximize, Moon, Pencil, Trash2, Undo2 } from 'lucide-react';
import type { DockApp } from '../../../shared/records.ts';
import { splitWith } from '../../../shared/split.ts';
import type { CommandContext } from '../../state/command.ts';
import {
  appHomeUrl,
  appTabId,
  closeApp,
  demoteAppToTab,
  dockOf,
  hibernateTab,
  selectApp,
} from '../../state/app-model.ts';
import { verdicts } from '../../state/pwa-verdict-cache.ts';
import { navRef } from '../../state/refs.ts';
import { tabById } from '../../state/store-context.ts';
import type { ChromeState } from '../../state/types.ts';
import { type MenuItem, sections } from '../../ui/overlay/index.ts';
import { commandRow } from './command-row.tsx';

/**
 * What an action works on, resolved at the moment of the click. The tab is null if the app has
 * none, so actions on a page check it first.
 */
type Target = { app: DockApp; tabId: string | null; home: string | null };

export function appMenuItems(state: ChromeState, appId: string): MenuItem[] {
  const { split, activeAppId, apps, tabs } = state;
  const shown = apps.find(({ id }) => id === appId);
  // Undefined or null pages count as not running, which disables the items that need a page.
  const page = tabById(tabs, shown ? appTabId(state, shown) : null);
  const isOpen = appId === activeAppId;
  /** Does nothing if the app is gone by then. */
  const on = (act: (context: CommandContext, target: Target) => unknown) => ({
    run: (context: CommandContext) => {
      // The menu may stay open while the state changes, so the app is searched again rather than
      // kept from the time of opening.
      const app = context.state.apps.find(({ id }) => id === appId);
      if (app) act(context, { app, tabId: appTabId(context.state, app), home: appHomeUrl(app) });
    },
  });
  // Is false for a running app, and spreading false adds nothing to the item.
  const notRunning = !page && { disabled: true, title: 'Open this app first' };
  return sections(
    [
      {
        id: 'go-home',
        label: 'Go home',
        icon: <House />,
        ...on(({ state, dispatch }, { tabId, home }) => {
          // Selects the app first, then loads its home page into the tab it already had. Without a
          // tab or a home address, just the selection happens.
          dispatch(selectApp(dockOf(state), appId));
          if (tabId && home) navRef.current?.loadInTab(tabId, home);
        }),
      },
      {
        id: 'rename',
        label: 'Rename…',
        icon: <Pencil />,
        ...on(({ dispatch }) => dispatch({ ui: { appDialog: { mode: 'rename', appId } } })),
      },
      // The dialog is about the active site, so activate the app first.
      commandRow(
        'site-perms',
        on(({ state, dispatch }) => dispatch({ ...selectApp(dockOf(state), appId), ui: { sitePerms: true } })),
      ),
    ],
    split
      ? [
          {
            id: 'make-primary',
            label: 'Make primary',
            icon: <Maximize />,
            ...on(({ state, dispatch }) => dispatch({ ...selectApp(dockOf(state), appId), split: null })),
          },
        ]
      : [],
    [
      {
        id: 'hibernate-app',
        label: 'Hibernate',
        icon: <Moon />,
        disabled: isOpen || !page || page.hibernated,
        title: isOpen ? 'This app is open' : !page || page.hibernated ? 'This app is asleep' : undefined,
        ...on(({ state, dispatch }, { tabId }) => tabId && dispatch(hibernateTab(state, tabId))),
      },
      {
        id: 'open-split',
        label: 'Open in split view',
        icon: <Columns2 />,
        ...notRunning,
        ...on(({ state, dispatch }, { tabId }) => tabId && dispatch(splitWith(state, tabId))),
      },
      {
        id: 'open-new-window',
        label: 'Open in new window',
        icon: <AppWindow />,
        ...notRunning,
        ...on((_, { tabId }) => tabId && host.desktop?.tell('open-new-window', { tabId })),
      },
      {
        id: 'demote',
        label: 'Turn into tab',
        icon: <Undo2 />,
        ...on(({ state, dispatch }, { home }) => {
          // Excludes the origin before the app becomes a tab; unlike removal below, it does not
          // forget the stored verdict.
          if (home) verdicts().excludeOrigin(home);
          dispatch(demoteAppToTab(dockOf(state), appId));
        }),
      },
      {
        id: 'close-app',
        label: 'Remove',
        icon: <Trash2 />,
        danger: true,
        ...on(({ state, dispatch }, { home }) => {
          // An app without a home address has no origin to record, but is still removed.
          if (home) {
            verdicts().forgetOrigin(home);
            verdicts().excludeOrigin(home);
          }
          dispatch(closeApp(dockOf(state), appId));
        }),
      },
    ],
  );
}
