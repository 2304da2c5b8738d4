/** Owns the window's store: fills it from the main process, writes it back, and remembers what the user closes. */
import { host } from '#host';
import { type ReactNode, useEffect, useMemo } from 'react';
import { UPDATE_TOAST_ID, updateToast } from '../../shared/update-toast.ts';
import { foldBookmarks } from './bookmark-fold.ts';
import { bookmarks } from './bookmarks.ts';
import { syncDock } from './dock-sync.ts';
import { pageStorage } from './storage.ts';
import { type ChromeStore, createChromeStore } from './store.ts';
import { DispatchCtx, StateCtx } from './store-context.ts';
import { connect } from './subscriptions.ts';
import { dismissToast, upsertToast } from './toast-model.ts';
import type { ChromeState } from './types.ts';
import { offeringUndo } from './undo-close.ts';
import { keepViewWritten } from './view-writer.ts';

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

/**
 * Reports updates in one window per identity. A notification that the user has dismissed doesn't reappear with the next percent of the
 * download.
 */
function tellUpdates(): (store: ChromeStore) => void {
  let told = '';
  return ({ dispatch, getState }) => {
    const { primaryWindow, update, toasts } = getState();
    const toast = primaryWindow ? updateToast(update) : null;
    const isShown = toasts.some(({ id }) => id === UPDATE_TOAST_ID);
    const news = toast ? `${update.status} ${update.version}` : '';
    if (primaryWindow && !toast && told.startsWith('error')) return; // the notification stays while the search continues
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
