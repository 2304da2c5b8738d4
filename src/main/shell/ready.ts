/** Answers a freshly loaded chrome page with its whole state, to which each capability adds its part. Runs again after each reload. */
import type { ToldState, WindowProfile } from '../../shared/bridge/shell.ts';
import type { FirstPage } from '../../shared/records.ts';
import type { Sent } from './answers.ts';
import type { Capability } from './capability.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { saveLayoutSoon } from './layouts.ts';
import { tell } from './tell.ts';
import { sanitizeTabIds, sanitizeWindowViewState } from './window-state.ts';

export const shell: Capability = {
  name: 'shell',
  commands: {
    ready: (context) => {
      // Created and sent synchronously: the dock must not change between what the window is told and what the main process records as told.
      tell(context.win, 'vantle:state', initialState(context));
      // Queued messages go out after the state, which would remove the tabs that they open.
      context.pageReady();
      context.shell.eachCapability((capability) => capability.pageReady?.(context));
      return null;
    },
    'set-window-view-state': setView,
  },
};

function initialState(context: ShellWindowContext): ToldState {
  const { shell, win, view, isPrivate, localId } = context;
  let state: ToldState = {
    primaryWindow: !isPrivate && shell.windows.isPrimary(win),
    privateWindow: isPrivate,
    profile: profileOf(shell, localId),
    // Only contains what is set: a fast user may already have opened something, which stays open.
    ui: { panel: view.panel ?? null, fullscreen: view.fullscreen === true },
  };
  shell.eachCapability((capability) => {
    const more = capability.state?.(context, state);
    if (more) state = { ...state, ...more, ui: { ...state.ui, ...more.ui } };
  });
  return state;
}

/** The account that the window names. Null for the first one. */
export function profileOf({ accounts, state }: Shell, localId: string): WindowProfile | null {
  const profile = accounts.nameTag(localId);
  return profile && state.pendingAccountWindows.get(localId) === 'signed-out'
    ? { ...profile, isSignedOut: true }
    : profile;
}

/** What the window will most likely show after `initialState`. The page discards a wrong guess. */
export function firstPage(context: ShellWindowContext): FirstPage | undefined {
  const { shell, view, opts, isIdentityPrimary } = context;
  const page: Partial<FirstPage> = {
    panel: view.panel ?? null,
    fullscreen: view.fullscreen === true,
    isRestored: (isIdentityPrimary || Boolean(view.activeTabId)) && !opts.externalUrl && !opts.initialUrl,
  };
  shell.eachCapability((capability) => Object.assign(page, capability.firstPage?.(context)));
  return page.config && (page.url || page.picture) ? (page as FirstPage) : undefined;
}

function setView(context: ShellWindowContext, view: Sent<'set-window-view-state'>): { ok: true } {
  context.view = sanitizeWindowViewState(view);
  if (Array.isArray(view.visibleTabIds)) context.visibleTabIds = sanitizeTabIds(view.visibleTabIds);
  saveLayoutSoon(context);
  return { ok: true };
}
