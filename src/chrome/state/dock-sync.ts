/** The part of the store that all windows of the identity share: taken from the main process, and written back. */
import type { ToldState } from '../../shared/bridge/shell.ts';
import { DockClient, type DockClientOptions, type DockModel } from '../../shared/dock-client.ts';
import type { ChromeConfig, DockPatch } from '../../shared/records.ts';
import { addTab, dockOf, removeTab } from './app-model.ts';
import { isConfigOutdated } from './config-writes.ts';
import { markIds, primeIds } from './ids.ts';
import { verdicts } from './pwa-verdict-cache.ts';
import { isPutAway } from './saved-tab.ts';
import type { ChromeStore } from './store.ts';
import type { ChromePatch, ChromeState } from './types.ts';
import { takeLists } from './undo-close.ts';
import { whenLeaving } from './when-leaving.ts';

const SETTLED_MS = 600;
/** The version of a dock that has not changed since the program started. */
const FIRST_VERSION = 1;

export type DockSync = {
  /** Whether the main process has all changes from this window. */
  readonly settled: boolean;
  receive(message: ToldState): void;
  dispose(): void;
};

export function syncDock(store: ChromeStore, send: DockClientOptions['send']): DockSync {
  const { getState, dispatch } = store;
  const client = new DockClient({
    model: () => modelOf(getState()),
    send,
    apply: (patch) => takeLists(store, receivedLists(getState(), patch)),
  });
  let seen = getState();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let started = false;
  /** Whether tabs had been closed before this page knew of them: new ones must not get their ids. */
  let isLate = false;

  const stop = store.subscribe(() => {
    const before = seen;
    seen = getState();
    client.storeChanged();
    if (
      seen.activeTabId === before.activeTabId &&
      seen.activeAppId === before.activeAppId &&
      seen.split === before.split
    )
      return;
    clearTimeout(timer);
    timer = setTimeout(write, SETTLED_MS);
  });
  const write = () => {
    timer = undefined;
    return client.write();
  };
  const stopSaving = whenLeaving(() => {
    if (!timer && client.settled) return;
    clearTimeout(timer);
    return write();
  });

  return {
    get settled() {
      return client.settled;
    },
    receive({ sharedConfig, dockRevision, dockVersion, renamed, ...message }) {
      const patch = message as Exclude<ChromePatch, { tabPatch: object }>; // `ui` has the names that this page gives to what it shows
      if (started && isConfigOutdated()) delete patch.config;
      if (sharedConfig) patch.config = { ...getState().config, ...sharedConfig } satisfies ChromeConfig;
      const isWhole = message.privateWindow !== undefined;
      if (isWhole && (dockVersion ?? 0) > FIRST_VERSION) isLate = true;
      if (message.primaryWindow !== undefined) markIds(message.primaryWindow && !isLate);
      if (isWhole && started) {
        // This answers a request that was repeated on a slow machine. The user has moved on since the first answer.
        const { tabs, apps, groups } = patch;
        client.receive({ tabs, apps, groups, dockRevision: dockRevision ?? 0, dockVersion: dockVersion ?? 0 });
        return;
      }
      if (isWhole || dockVersion === undefined) {
        const early = isWhole ? getState().tabs : [];
        dispatch({ ...patch, ...receivedLists(getState(), patch) });
        if (!isWhole) return;
        client.start({ dockRevision: dockRevision ?? 0, dockVersion: dockVersion ?? 0 });
        started = true;
        // Opens the pages that a fast user requested before the lists arrived.
        for (const { url } of early) dispatch((state) => addTab(modelOf(state), url));
        return;
      }
      const { tabs, apps, groups, ...rest } = patch;
      dispatch(rest);
      client.receive({ tabs, apps, groups, dockRevision: dockRevision ?? 0, dockVersion, renamed } satisfies DockPatch);
    },
    dispose() {
      stop();
      clearTimeout(timer);
      stopSaving();
      client.dispose();
    },
  };
}

const modelOf = ({ tabs, apps, groups, activeTabId, activeAppId, split }: ChromeState): DockModel => ({
  tabs,
  apps,
  groups,
  activeTabId,
  activeAppId,
  split,
});

/** Lists from the main process. This window's active tab and app stay selected while the lists still contain them. */
function receivedLists(state: ChromeState, received: Partial<DockModel>): Partial<DockModel> {
  const next = { ...received };
  const { tabs, apps, groups } = received;
  if (apps) {
    verdicts().seedRegisteredApps(
      apps.flatMap(({ startUrl, title, icon }) => (startUrl ? [{ url: startUrl, title, icon }] : [])),
    );
    if (received.activeTabId === undefined) {
      const chosen = new Map(state.apps.map((app) => [app.id, app.selectedTabId]));
      next.apps = apps.map((app) => {
        const selectedTabId = chosen.get(app.id) || app.selectedTabId;
        return selectedTabId === app.selectedTabId ? app : { ...app, selectedTabId };
      });
    }
  }
  if (!tabs) return next;
  primeIds(tabs, apps ?? [], groups ?? []);
  if (received.activeTabId === undefined) {
    const find = (wanted: string | null) => tabs.find(({ id }) => id === wanted);
    // If another window has closed the active tab, the next one becomes active as if it had been closed here.
    const neighbour = () => state.activeTabId && find(removeTab(dockOf(state), state.activeTabId).activeTabId);
    const active = find(state.activeTabId) || neighbour() || tabs.find((tab) => !isPutAway(tab)) || tabs[0];
    next.activeTabId = active?.id ?? null;
    next.activeAppId = active?.app ?? null;
  }
  return next;
}
