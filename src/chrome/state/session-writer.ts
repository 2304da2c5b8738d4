/** Brings this window's tabs, apps and groups to the main process, where they become the dock of all windows of the identity. */
import type { DockApp, DockStructure, SessionPayload } from '../../shared/records.ts';
import type { StatePatch } from '../bridge/vantle.ts';
import { type KnownDock, knownDock, nothingKnown } from './received-dock.ts';
import type { ChromeStore } from './store.ts';
import type { ChromeState } from './types.ts';

/** Main allows 300 writes a minute; a page that keeps loading would use them up. */
const MIN_GAP_MS = 200;
const SETTLED_MS = 600;
const FIRST_RETRY_MS = 1000;
const LAST_RETRY_MS = 60_000;

export type SessionWriter = {
  readonly known: KnownDock;
  /** The store now holds what the main process sent; `unseen` tells that it also holds changes of ours that were not in it. */
  received(patch: StatePatch, unseen: boolean): void;
  /** Resolves once the main process has the structure that the store holds now. */
  settled(): Promise<void>;
  dispose(): void;
};

/** What the windows of an identity share. Which tab an app shows is a window's own affair. */
export function sharedDockSignature({ tabs, apps, groups }: DockStructure): string {
  return JSON.stringify({ tabs, apps: apps.map(({ selectedTabId: _, ...app }: DockApp) => app), groups });
}

export function keepSessionWritten(store: ChromeStore, write: (payload: SessionPayload) => Promise<unknown>): SessionWriter {
  let seen = store.getState();
  let revision = 0;
  let published = '';
  let known = nothingKnown;
  let lastWrite = 0;
  let retry = FIRST_RETRY_MS;
  /** What is on its way; null when an answer of the main process has overtaken it. */
  let underway: KnownDock | null = null;
  let busy = false;
  let again = false;
  let soon: ReturnType<typeof setTimeout> | undefined;
  let later: ReturnType<typeof setTimeout> | undefined;
  const waiting: (() => void)[] = [];

  const isPublished = () => published === sharedDockSignature(store.getState());

  const send = async () => {
    clearTimeout(later);
    later = undefined;
    const state = store.getState();
    if (state.tabs.length === 0) return;
    if (busy) {
      again = true;
      return;
    }
    busy = true;
    lastWrite = Date.now();
    published = sharedDockSignature(state);
    underway = knownDock({ tabs: state.tabs, apps: state.apps, groups: state.groups });
    const accepted = await write(payloadOf(state, revision)).then((answer) => (answer as { ok?: unknown } | null)?.ok !== false, () => false);
    busy = false;
    if (accepted) {
      if (underway) known = underway;
      retry = FIRST_RETRY_MS;
      if (again) queueMicrotask(send);
      else if (isPublished()) for (const done of waiting.splice(0)) done();
    } else {
      published = '';
      clearTimeout(soon);
      soon = setTimeout(sendChanges, retry);
      retry = Math.min(retry * 2, LAST_RETRY_MS);
    }
    underway = null;
    again = false;
  };

  const sendChanges = () => {
    soon = undefined;
    if (!isPublished()) void send();
  };

  const schedule = () => {
    soon ??= setTimeout(sendChanges, Math.max(0, lastWrite + MIN_GAP_MS - Date.now()));
  };

  const unsubscribe = store.subscribe(() => {
    const state = store.getState();
    const before = seen;
    seen = state;
    if (state.tabs !== before.tabs || state.apps !== before.apps || state.groups !== before.groups) schedule();
    if (state.activeTabId !== before.activeTabId || state.activeAppId !== before.activeAppId || state.split !== before.split) {
      clearTimeout(later);
      later = setTimeout(send, SETTLED_MS);
    }
  });

  const flush = () => {
    if (!soon && !later) return;
    clearTimeout(soon);
    clearTimeout(later);
    soon = later = undefined;
    const state = store.getState();
    if (state.tabs.length > 0) void write(payloadOf(state, revision)).catch(() => {});
  };
  addEventListener('pagehide', flush);

  return {
    get known() {
      return known;
    },
    received({ tabs, apps, groups, dockRevision }, unseen) {
      if (typeof dockRevision === 'number') revision = dockRevision;
      if (!tabs && !apps && !groups) {
        // The word that a write of ours was taken over.
        if (underway && dockRevision !== undefined) known = underway;
        return;
      }
      underway = null;
      known = { ...known, ...knownDock({ tabs, apps, groups }) };
      published = unseen ? '' : sharedDockSignature(store.getState());
      if (unseen) schedule();
    },
    settled: () => new Promise((resolve) => {
      if (!busy && isPublished()) return resolve();
      waiting.push(resolve);
      schedule();
    }),
    dispose() {
      unsubscribe();
      removeEventListener('pagehide', flush);
      clearTimeout(soon);
      clearTimeout(later);
    },
  };
}

const payloadOf = ({ tabs, apps, groups, activeTabId, activeAppId, split }: ChromeState, dockRevision: number): SessionPayload =>
  ({ tabs, apps, groups, activeTabId, activeAppId, split, dockRevision });
