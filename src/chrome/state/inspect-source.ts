/** Tells the main process's page inspector which tabs this window has and which of them hold a page. */
import { useContext, useEffect } from 'react';
import { appName } from '../frame/app-name.ts';
import { type ContentId, contentIdsRef } from './refs.ts';
import { StateCtx } from './store-context.ts';
import type { ChromeState } from './types.ts';

let pushed = false;
const whenReady = new Set<() => void>();
const whenChanged = new Set<() => void>();

export const inspectSourceReady = (): boolean => pushed;

/** Called once, at the first word that arrived. */
export function onInspectSourceReady(listener: () => void): () => void {
  whenReady.add(listener);
  return () => whenReady.delete(listener);
}

/** A tab has another page than before, or none. */
export function notifyInspectContentChanged(): void {
  for (const listener of [...whenChanged]) listener();
}

export function InspectSource(): null {
  const store = useContext(StateCtx);
  useEffect(() => {
    let revision = Date.now() * 1000;
    let published = '';
    let seen: ChromeState | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const publish = () => {
      timer = undefined;
      const snapshot = buildInspectSnapshot(store.getState(), contentIdsRef.current());
      const text = JSON.stringify(snapshot);
      if (text === published) return;
      published = text;
      vantle.inspect.setSource({ ...snapshot, revision: ++revision }).then(markPushed, () => {});
    };
    // A page that loads changes much at once, and nobody waits for this.
    const schedule = () => void (timer ??= setTimeout(publish, published ? 500 : 0));
    const stop = store.subscribe(() => {
      const state = store.getState();
      const same = seen?.tabs === state.tabs && seen.apps === state.apps && seen.activeTabId === state.activeTabId && seen.activeAppId === state.activeAppId;
      seen = state;
      if (!same) schedule();
    });
    whenChanged.add(schedule);
    schedule();
    return () => {
      stop();
      whenChanged.delete(schedule);
      clearTimeout(timer);
    };
  }, [store]);
  return null;
}

export function buildInspectSnapshot({ tabs, apps, activeTabId, activeAppId }: ChromeState, contentIds: ContentId[]) {
  const pages = new Map(contentIds.map((entry) => [entry.tabId, entry]));
  return {
    tabs: activeFirst(tabs, ({ id }) => id === activeTabId).map(({ id, app, url, title }) => {
      const { live = false, webContentsId = -1 } = pages.get(id) ?? {};
      return { tabId: id, app, url, title, live, webContentsId };
    }),
    apps: activeFirst(apps, ({ id }) => id === activeAppId).map((app) => ({ id: app.id, title: appName(app, tabs.find((tab) => tab.app === app.id)), icon: app.icon })),
  };
}

export function activeFirst<T>(list: T[], isActive: (item: T) => boolean): T[] {
  const index = list.findIndex(isActive);
  return index > 0 ? [list[index]!, ...list.toSpliced(index, 1)] : list;
}

function markPushed(): void {
  if (pushed) return;
  pushed = true;
  for (const listener of [...whenReady]) listener();
}
