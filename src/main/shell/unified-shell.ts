/** Makes the process's one `Shell`: opens shell windows, reuses open ones and brings back saved layouts. */
import { join } from 'node:path';
import type { Platform, Window } from '../../platform/index.ts';
import { homeUrl, type Settings } from '../../shared/settings.ts';
import { ulog } from '../base/ulog.ts';
import { AccountStore, accountDataRoot, accountPartition, DEFAULT_LOCAL_ID, Identities } from '../identities/index.ts';
import { makeDispatcher } from './app-calls.ts';
import { bringToFront } from './bring-to-front.ts';
import type { Capability } from './capability.ts';
import type { Shell, ShellOpenOptions, ShellWindowContext, UnifiedShellState } from './context.ts';
import { serveBridge } from './dispatch.ts';
import { attachGuest } from './guests.ts';
import { isLayoutRestoring, layoutPath, saveLayout, saveLayoutsForQuit } from './layouts.ts';
import { DEFAULT_SIZE, openShellWindow } from './shell-window.ts';
import { notStarted } from './start-capabilities.ts';
import { WindowRegistry } from './window-registry.ts';
import { loadWinStatesFrom, wereOpen, type WinState } from './window-state.ts';

export type ShellOptions = {
  platform: Platform;
  settings: Settings;
  userData: string;
  version: string;
  development?: boolean;
  env?: Record<string, string | undefined>;
  argv?: string[];
  capabilities: readonly Capability[];
};

export function createShell({
  platform,
  settings,
  userData,
  version,
  development = false,
  env = {},
  argv = [],
  capabilities,
}: ShellOptions): Shell {
  // The only link from a window to its context: filled as a window opens and emptied when it has
  // gone, so `contextOf` returns null for windows that are not open shell windows.
  const contexts = new Map<Window, ShellWindowContext>();
  const state = emptyState();

  const shell: Shell = {
    platform,
    settings,
    userData,
    version,
    development,
    env,
    argv,
    state,
    accounts: new AccountStore(join(userData, 'browser-accounts.json')),
    identities: new Identities(platform.sessions, userData, {
      // Both callbacks read `shell`, so they can only run once the object being built here has
      // been assigned.
      opened(identity) {
        const failed = shell.eachCapability((capability) => capability.identityOpened?.(identity, shell));
        for (const capability of failed) notStarted.of(shell).add(capability);
      },
      closed(identity) {
        shell.eachCapability((capability) => capability.identityClosed?.(identity, shell));
        if (identity.kind === 'private') identity.session.clearStorage().catch(() => {}); // in memory only, and usually gone with its last page
      },
    }),
    calls: makeDispatcher(capabilities, () => shell),
    windows: new WindowRegistry(),
    capabilities,
    // Runs the callback for every capability even if some throw, and returns those that threw.
    // Nothing is awaited, so only synchronous failures are caught.
    eachCapability(run) {
      return capabilities.filter((capability) => {
        try {
          run(capability);
          return false;
        } catch (error) {
          ulog('chrome', `${capability.name} failed in a window`, { error: String(error) }, 'error');
          return true;
        }
      });
    },

    openUnifiedShell: (options = {}) => openUnifiedShell(shell, contexts, options),
    // Brings the account's oldest open window to the front, since `ofIdentity` keeps the order of
    // opening. Otherwise `forceNew` skips the search for a window to reuse.
    openAccountWindow(localId) {
      const [open] = shell.windows.ofIdentity(localId);
      if (open) {
        shell.contextOf(open)?.send('vantle:chosen');
        bringToFront(open, env);
      } else shell.openUnifiedShell({ forceNew: true, chosen: true, ...profileOf(localId) });
    },
    openSignIn: null,
    contextOf: (window) => contexts.get(window) ?? null,

    // `||` rather than `??`, so an empty id also means the first account.
    sessionForLocalId: (localId) => platform.sessions.of(accountPartition(localId || DEFAULT_LOCAL_ID)),
    dataRoot: (localId) => accountDataRoot(userData, localId || DEFAULT_LOCAL_ID),
    beforeQuit: () => saveLayoutsForQuit(shell),
  };
  serveBridge(shell);
  platform.contents.on('attached', (guest) => {
    const context = guest.kind === 'guest' && guest.window ? contexts.get(guest.window) : null;
    if (context) attachGuest(context, guest);
  });
  return shell;
}

/**
 * A plain request is settled in the first part: it reuses a window, or calls this function once
 * more with `forceNew`. Requests with `forceNew`, a private session or a profile go straight to
 * the second part, which opens a window.
 */
function openUnifiedShell(shell: Shell, contexts: Map<Window, ShellWindowContext>, options: ShellOpenOptions): Window {
  const { state, windows, identities, env } = shell;
  const { forceNew, privateSessionId, profileId, initialUrl, externalUrl, restoredWindowState } = options;
  if (!forceNew && privateSessionId === undefined && profileId === undefined) {
    // If `shellWin` is closed or private, nothing is reused and the account used last gets a
    // window.
    const identity = windows.identityOf(state.shellWin);
    const open = identity && identity.kind !== 'private' ? windows.inUse(identity.id) : null;
    // `inUse` prefers windows that don't fill a screen, so a full-screen result means that all of
    // this account's windows do. A request with an address still goes to that window.
    const place = open?.fullscreen && !externalUrl && !initialUrl ? placeBesideFullScreen(shell) : null;
    if (place) {
      return openUnifiedShell(shell, contexts, {
        ...options,
        forceNew: true,
        initialUrl: homeUrl(shell.settings), // like every new window: the page in front would be loaded a second time
        restoredWindowState: place,
        ...identity!.mark,
      });
    }
    if (open) {
      bringToFront(open, env);
      if (externalUrl) shell.contextOf(open)?.send('vantle:external-open', { url: externalUrl });
      else if (initialUrl) shell.contextOf(open)?.send('vantle:new-tab', { url: initialUrl, background: false });
      return open;
    }
    // Has to be read before the call below, which adds a window.
    const isStart = windows.all().length === 0;
    const last = lastUsed(shell);
    const first = openUnifiedShell(shell, contexts, {
      ...options,
      forceNew: true,
      ...profileOf(last),
    });
    // The inner call has already queued its own microtask, so the first account's saved windows
    // open before those of other accounts.
    if (isStart) queueMicrotask(() => reopenAccounts(shell, first, Boolean(externalUrl || initialUrl)));
    return first;
  }

  const isPrivate = privateSessionId !== undefined;
  const localId = profileId ?? DEFAULT_LOCAL_ID;
  if (!isPrivate && localId !== DEFAULT_LOCAL_ID && !isKnown(shell, localId))
    throw new Error('That account is not signed in on this device.');
  // Has to be determined before the window opens, or the new window would itself count as the
  // identity's first.
  const isIdentityPrimary = !isPrivate && windows.ofIdentity(localId).length === 0;

  // Only an identity's first window reads the saved layout. Windows restored from it bring their
  // own placement, which keeps them from loading it again.
  const layout: WinState[] =
    isIdentityPrimary && !restoredWindowState ? loadWinStatesFrom(layoutPath(shell, localId)) : [];
  // With three saved windows, this call opens the first and the microtask below opens the other
  // two.
  const others = layout.slice(1);
  if (others.length > 0) state.restoringLayouts.add(localId);

  // Each window takes its own hold on the identity and gives it back in `gone`. A private session
  // without an account falls under the one used last.
  const held = isPrivate
    ? identities.holdPrivate(privateSessionId, options.privateAccountId ?? lastUsed(shell))
    : identities.hold(localId);
  const context = openShellWindow(shell, {
    options,
    identity: held.identity,
    isIdentityPrimary,
    requested: restoredWindowState ?? layout[0] ?? null,
    opened: (made) => contexts.set(made.win, made),
    gone(made) {
      contexts.delete(made.win);
      held[Symbol.dispose]();
    },
  });

  // Runs after the caller has its window, and before anything else happens.
  queueMicrotask(() => {
    for (const next of others) {
      shell.openUnifiedShell({
        forceNew: true,
        restoredWindowState: next,
        behind: true, // people are already typing in the first one
        ...held.identity.mark,
      });
    }
    // `register` makes every new window the active one, so the first has to be made active again.
    // The mark is removed before the check below, so the complete layout is saved once; the
    // restored windows return early and save nothing.
    if (others.length > 0) {
      state.restoringLayouts.delete(localId);
      windows.setActive(context.win);
      // A window that was itself opened behind another must not claim the front.
      if (!options.behind) state.restoredInFront = context.win;
    } else if (isPrivate || restoredWindowState) return;
    if (!isLayoutRestoring(shell, localId)) saveLayout(shell, localId);
  });
  return context.win;
}

/**
 * Where a window can open for people who start the browser while its only window fills another display: that one may be turned towards a
 * customer, and bringing it to the front would change nothing for them. Null if no display is free.
 */
function placeBesideFullScreen({ platform: { displays }, windows }: Shell): WinState | null {
  // Windows that don't fill a screen add nothing. If one fills display 1 of two, only display 2
  // stays free.
  const filled = windows.all().flatMap((win) => (win.fullscreen ? displays.matching(win.bounds).id : []));
  const free = displays.all().filter(({ id }) => !filled.includes(id));
  const area = (free.find(({ primary }) => primary) ?? free[0])?.workArea;
  if (!area) return null;
  const { width, height } = DEFAULT_SIZE;
  // Centers the window in the work area: on one starting at x 1920 and 1920 wide, a width of 1200
  // would give 1920 + 360 = 2280.
  return { x: area.x + (area.width - width) / 2, y: area.y + (area.height - height) / 2, width, height };
}

/**
 * Also reopens the windows that other accounts had when the program ended, behind those of the account used last. `isAwaited`: whether
 * someone is waiting for a page in the first window.
 */
function reopenAccounts(shell: Shell, first: Window, isAwaited: boolean): void {
  const { accounts, windows, env } = shell;
  const localIds = new Set([DEFAULT_LOCAL_ID, ...accounts.list().map((account) => account.localId)]);
  // An account without a record, as the first one may be, counts as signed in. The account of
  // `first` drops out because it already has a window.
  const closed = [...localIds].filter(
    (localId) =>
      !accounts.byLocalId(localId)?.signedOut &&
      windows.ofIdentity(localId).length === 0 &&
      wereOpen(layoutPath(shell, localId)),
  );
  // Each call opens its account's first window, which then restores the rest of that account's
  // layout in a microtask.
  for (const localId of closed) shell.openUnifiedShell({ forceNew: true, behind: true, ...profileOf(localId) });
  // With no other account to reopen and nobody waiting for a page, the order of the windows is
  // left alone.
  if (closed.length === 0 && !isAwaited) return;
  // The accounts' other windows open in between, and each comes to the front once it has loaded.
  queueMicrotask(() => {
    for (const other of windows.all())
      if (other !== first)
        other.contents.once('finished-load', () => {
          // The user may have closed the first window while the others were loading.
          if (first.destroyed) return;
          bringToFront(first, env);
          windows.setActive(first);
          shell.state.restoredInFront = first;
        });
  });
}

/**
 * The first account is expressed by leaving `profileId` out, so callers need `forceNew` as well to
 * get a new window for it.
 */
const profileOf = (localId: string): { profileId?: string } =>
  localId === DEFAULT_LOCAL_ID ? {} : { profileId: localId };

const lastUsed = ({ accounts }: Shell): string => accounts.lastUsed()?.localId ?? DEFAULT_LOCAL_ID;

/** An account that is being added is in no registry yet. */
const isKnown = ({ accounts, state }: Shell, localId: string): boolean =>
  state.pendingAccountWindows.has(localId) || accounts.byLocalId(localId) !== null;

function emptyState(): UnifiedShellState {
  return {
    shellWin: null,
    restoredInFront: null,
    shellLayoutQuitting: false,
    windowsAtQuit: new Map(),
    restoringLayouts: new Set(),
    pendingAccountWindows: new Map(),
  };
}
