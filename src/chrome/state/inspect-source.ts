/** Tells the main process's page inspector which tabs this window has and which of them hold a page. */
import { useContext, useEffect } from 'react';
import { appName } from '../frame/app-name.ts';
import { type ContentId, contentIdsRef } from './refs.ts';
import { StateCtx } from './store-context.ts';
import type { ChromeState } from './types.ts';

/** Nobody waits for this, and a page that loads changes much at once. */
const PAUSE_MS = 500;
/** While nobody looks: with thousands of tabs each message costs a little. */
const UNWATCHED_MS = 30_000;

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
    let published: InspectSnapshot | null = null;
    let seen: ChromeState | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let pause = 0;
    const publish = () => {
      timer = undefined;
      const snapshot = buildInspectSnapshot(store.getState(), contentIdsRef.current());
      const changes = published ? changesSince(published, snapshot) : snapshot;
      if (!changes) return;
      published = snapshot;
      pause = PAUSE_MS;
      vantle.inspect.setSource({ ...changes, revision: ++revision }).then(
        (answer) => {
          if (answer?.unwatched) [published, pause] = [null, UNWATCHED_MS]; // whoever comes then gets everything
          markPushed();
        },
        () => {
          published = null;
        },
      );
    };
    const schedule = () => void (timer ??= setTimeout(publish, pause));
    const stop = store.subscribe(() => {
      const state = store.getState();
      const same =
        seen?.tabs === state.tabs &&
        seen.apps === state.apps &&
        seen.activeTabId === state.activeTabId &&
        seen.activeAppId === state.activeAppId;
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

type InspectSnapshot = ReturnType<typeof buildInspectSnapshot>;

/** Tabs that were published as they are now go by their id alone, since thousands of them would hold the page up. Null for nothing new. */
function changesSince(before: InspectSnapshot, now: InspectSnapshot) {
  const known = new Map(before.tabs.map((tab) => [tab.tabId, tab]));
  const same = (tab: InspectSnapshot['tabs'][number]) => {
    const old = known.get(tab.tabId);
    return old !== undefined && (Object.keys(tab) as (keyof typeof tab)[]).every((key) => tab[key] === old[key]);
  };
  const tabs = now.tabs.map((tab) => (same(tab) ? tab.tabId : tab));
  const nothingNew =
    tabs.length === before.tabs.length &&
    tabs.every((tab, position) => tab === before.tabs[position]!.tabId) &&
    JSON.stringify(now.apps) === JSON.stringify(before.apps);
  return nothingNew ? null : { tabs, apps: now.apps };
}

export function buildInspectSnapshot({ tabs, apps, activeTabId, activeAppId }: ChromeState, contentIds: ContentId[]) {
  const pages = new Map(contentIds.map((entry) => [entry.tabId, entry]));
  return {
    tabs: activeFirst(tabs, ({ id }) => id === activeTabId).map(({ id, app, url, title }) => {
      const { live = false, webContentsId = -1 } = pages.get(id) ?? {};
      return { tabId: id, app, url, title, live, webContentsId };
    }),
    apps: activeFirst(apps, ({ id }) => id === activeAppId).map((app) => ({
      id: app.id,
      title: appName(
        app,
        tabs.find((tab) => tab.app === app.id),
      ),
      icon: app.icon,
    })),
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
