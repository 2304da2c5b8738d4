/** Owns the window's store: fills it from the main process, writes it back, and remembers what the user closes. */
import { host } from '#host';
import { type ReactNode, useEffect, useMemo } from 'react';
import { UPDATE_TOAST_ID, updateToast } from '../../shared/update-toast.ts';
import { appHomeUrl, hibernateTabs } from './app-model.ts';
import { foldBookmarks } from './bookmark-fold.ts';
import { bookmarks } from './bookmarks.ts';
import { browsingHistory } from './browsing-history.ts';
import {
  type ClosedUndo,
  captureClosed,
  closeLater,
  rememberRemovedTabs,
  restoreClosed,
  tabsOf,
  tabsThatSleep,
} from './closed-tabs.ts';
import { syncDock } from './dock-sync.ts';
import { navRef } from './refs.ts';
import { verdicts } from './pwa-verdict-cache.ts';
import { pageStorage } from './storage.ts';
import { type ChromeStore, createChromeStore } from './store.ts';
import { DispatchCtx, StateCtx } from './store-context.ts';
import { connect } from './subscriptions.ts';
import { dismissToast, registerLocalToastAction, runLocalToastAction, upsertToast } from './toast-model.ts';
import type { ChromeAction, ChromeState, Dispatch, DockSlice } from './types.ts';
import { keepViewWritten } from './view-writer.ts';

const UNDO_MS = 10_000;
/** More would hide the page from who closes many tabs in a row. */
const MOST_UNDOS = 3;
const CLOSED = 'tab-close-';

export function StoreProvider({ children }: { children: ReactNode }) {
  const store = useMemo(() => createChromeStore(), []);
  const dispatch = useMemo(() => offeringUndo(store), [store]);
  useEffect(() => {
    const { desktop } = host;
    const dock = syncDock(store, (payload) => desktop?.bridge.invoke('set-session', payload) ?? Promise.resolve(null));
    const stops = [
      dock.dispose,
      desktop && keepViewWritten(store, (view) => desktop.tell('set-window-view-state', view)),
      follow(store, ({ primaryWindow, update }) => `${primaryWindow}${JSON.stringify(update)}`, tellUpdates()),
      follow(store, ({ activeAppId, apps }) => apps.find(({ id }) => id === activeAppId)?.badge, clearBadge),
      connect(store, dock, host.bridge),
      desktop && foldBookmarks(store, dock, bookmarks(), pageStorage()),
    ];
    return () => {
      for (const stop of stops) stop?.();
    };
  }, [store]);
  return (
    <StateCtx value={store}>
      <DispatchCtx value={dispatch}>{children}</DispatchCtx>
    </StateCtx>
  );
}

/** The dispatch that components get: tabs that a patch drops or puts to sleep may object, and closed ones can be had back. */
export function offeringUndo(store: ChromeStore): Dispatch {
  const perform = (action: ChromeAction, closed: ClosedUndo | null) => {
    const before = store.getState();
    const remembered = rememberRemovedTabs(before, action);
    store.dispatch(action);
    if (!closed) return;

    const id = `${CLOSED}${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
    const only = closed.tabs.length === 1 ? closed.tabs[0]!.value : null;
    registerLocalToastAction(id, (actionId) => {
      if (actionId === 'undo') {
        for (const [tabId, entry] of remembered) browsingHistory().restoreTabNavigation(tabId, entry?.navigation);
        for (const { value } of closed.apps) verdicts().unexcludeOrigin(appHomeUrl(value) ?? ''); // its removal had excluded it
        store.dispatch((state) => restoreClosed(state, closed));
      }
      store.dispatch(({ toasts }) => ({ toasts: dismissToast(toasts, id) }));
    });
    store.dispatch(({ toasts }) => ({
      toasts: upsertToast(toasts, {
        id,
        kind: 'info',
        title: only ? 'Tab closed' : `${closed.tabs.length} tabs closed`,
        ...(only?.title && { meta: only.title }),
        actions: [{ id: 'undo', label: 'Undo', primary: true }],
        lifetime: 'auto',
        durationMs: UNDO_MS,
      }),
    }));
    for (const old of store
      .getState()
      .toasts.filter((toast) => toast.id.startsWith(CLOSED))
      .slice(0, -MOST_UNDOS))
      runLocalToastAction(old.id, 'dismiss');
  };
  return (given) => {
    const before = store.getState();
    const action = typeof given === 'function' ? given(before) : given;
    const sleeping = tabsThatSleep(before, tabsOf(action));
    const awake = sleeping.length > 0 ? navRef.current?.keepAwake(sleeping) : null;
    if (awake) {
      void awake.then((kept) => {
        const agreed = sleeping.filter((id) => !kept.includes(id));
        store.dispatch((state) => hibernateTabs(state, agreed));
      });
      return;
    }
    const closed = captureClosed(before, action);
    const answer = closed && navRef.current?.mayClose(closed.tabs.map(({ value }) => value.id));
    if (!answer) return perform(action, closed);
    void answer.then((may) => {
      if (!may) return;
      const now = store.getState();
      const later = closeLater(before, action as Partial<DockSlice>, now);
      perform(later, captureClosed(now, later));
    });
  };
}

function follow(
  store: ChromeStore,
  select: (state: ChromeState) => unknown,
  act: (store: ChromeStore) => void,
): () => void {
  let last: unknown;
  const look = () => {
    const value = select(store.getState());
    if (value === last) return;
    last = value;
    act(store);
  };
  look();
  return store.subscribe(look);
}

/** One window of an identity tells about updates. What the user has put away does not come back with the next percent. */
function tellUpdates(): (store: ChromeStore) => void {
  let told = '';
  return ({ dispatch, getState }) => {
    const { primaryWindow, update, toasts } = getState();
    const toast = primaryWindow ? updateToast(update) : null;
    const isShown = toasts.some(({ id }) => id === UPDATE_TOAST_ID);
    const news = toast ? `${update.status} ${update.version}` : '';
    if (primaryWindow && !toast && told.startsWith('error')) return; // it stays while the search goes on
    if (toast && (isShown || news !== told)) dispatch({ toasts: upsertToast(toasts, toast) });
    else if (!toast && isShown) dispatch({ toasts: dismissToast(toasts, UPDATE_TOAST_ID) });
    told = news;
  };
}

function clearBadge({ dispatch, getState }: ChromeStore): void {
  const { apps, activeAppId } = getState();
  if (apps.some((app) => app.id === activeAppId && app.badge)) {
    dispatch({ apps: apps.map((app) => (app.id === activeAppId ? { ...app, badge: 0 } : app)) });
  }
}
