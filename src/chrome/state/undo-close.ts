/** Offers to undo closing a tab, for as long as a card is shown. Until then, the closed pages stay alive as the user left them. */
import { host } from '#host';
import type { Toast } from '../../shared/records.ts';
import { pageName } from '../../shared/web-address.ts';
import { appHomeUrl, hibernateTabs } from './app-model.ts';
import { browsingHistory, type RecentlyClosedEntry } from './browsing-history.ts';
import {
  type ClosedUndo,
  captureClosed,
  closeLater,
  keepingOpen,
  rememberRemovedTabs,
  restoreClosed,
  tabsOf,
  tabsThatSleep,
} from './closed-tabs.ts';
import { verdicts } from './pwa-verdict-cache.ts';
import { navRef } from './refs.ts';
import { shownPage } from './shown-page.ts';
import type { ChromeStore } from './store.ts';
import { dismissToast, registerLocalToastAction, runLocalToastAction, upsertToast } from './toast-model.ts';
import type { ChromeAction, ChromePatch, Dispatch, DockSlice } from './types.ts';

type Remembered = Map<string, RecentlyClosedEntry | null>;
type Card = { closed: ClosedUndo; entries: string[]; isLost: boolean };

const UNDO_MS = 10_000;
/** The most cards at a time. More would hide the page from a user who closes many tabs in a row. */
const MOST_UNDOS = 3;
const CLOSED = 'tab-close-';

/** The visible cards by toast ID, oldest first. */
const cards = new Map<string, Card>();
/** The closed tabs of older cards, with their positions, by history entry ID. */
const places = new Map<string, { tabId: string; index: number }>();

/** Resolves when the pages of closing tabs have been asked. False if the tabs stay. */
let closing: Promise<boolean> | null = null;
/** The answer that a closing tab is waiting for, or null. */
export const openClosing = (): Promise<boolean> | null => closing;
/** Resolves when such a page asks the user, who may leave the question open. */
let asking: Promise<void> | null = null;
/** Resolves once it is known which tab was closed last. On a busy machine, a page may take seconds to answer. */
export const lastClosing = (): Promise<unknown> => Promise.race([closing, asking]);

/** The dispatch that components get: tabs that a patch removes or puts to sleep may object, and closed ones can be restored. */
export function offeringUndo(store: ChromeStore): Dispatch {
  const perform = (action: ChromeAction, closed: ClosedUndo | null) => {
    const remembered = rememberRemovedTabs(store.getState(), action);
    if (closed) navRef.current?.keepClosed(idsOf(closed));
    store.dispatch(action);
    if (!closed) return;
    for (const [tabId, entry] of remembered)
      if (entry) void host.desktop?.tell('tab-closing', { tabId, closed: entry.id });
    const only = closed.tabs.length === 1 ? shownPage(closed.tabs[0]!.value) : null;
    const name = only && pageName(only);
    offer(store, closed, remembered, {
      title: only ? 'Tab closed' : `${closed.tabs.length} tabs closed`,
      ...(name && { meta: name }),
      lifetime: 'auto',
      durationMs: UNDO_MS,
    });
    for (const id of [...cards].flatMap(([id, { isLost }]) => (isLost ? [] : id)).slice(0, -MOST_UNDOS))
      runLocalToastAction(id, 'dismiss');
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
    const question = Promise.withResolvers<void>();
    const answer = closed && navRef.current?.mayClose(idsOf(closed), question.resolve);
    if (!answer) return perform(action, closed);
    const last = answer.then((may) => {
      if (closing === last) closing = null;
      if (!may) return false;
      const now = store.getState();
      const later = closeLater(before, action as Partial<DockSlice>, now);
      perform(later, captureClosed(now, later));
      return true;
    });
    closing = last;
    asking = question.promise;
  };
}

/**
 * Applies lists in which another window has closed tabs, which seemed to be asleep there. If a page here has something to lose, such as
 * typed text or an upload, it is kept until the user lets it go. A call can't wait for that, so its tab stays open. So does one that fills the
 * screen: others may be watching, such as customers, and the next tab is not for them to see.
 */
export function takeLists(store: ChromeStore, received: ChromePatch): void {
  const { ui, activeTabId, split } = store.getState();
  const watched = ui.fullscreen ? [activeTabId, split?.left, split?.right] : [];
  const lists = keepingOpen(
    store.getState(),
    received,
    (id) => watched.includes(id) || navRef.current?.isInCall(id) === true,
  );
  const closed = captureClosed(store.getState(), lists);
  const ids = closed ? idsOf(closed) : [];
  const written = ids.filter((id) => navRef.current?.isWritten(id));
  if (closed) navRef.current?.keepClosed(ids);
  store.dispatch(lists);
  if (closed) {
    offerLost(store, closed, written, 'what you wrote is still here');
    const others = ids.filter((id) => !written.includes(id));
    void navRef.current?.closedWithWork(others).then((working) => {
      const left = working.filter((id) => !store.getState().tabs.some((tab) => tab.id === id));
      offerLost(store, closed, left, 'nothing is lost yet');
      navRef.current?.endClosed(others.filter((id) => !left.includes(id)));
    });
  }
  // Tabs that have been reopened in the other window no longer need a card.
  const open = new Set(store.getState().tabs.map(({ id }) => id));
  for (const [id, card] of cards)
    if (card.isLost && idsOf(card.closed).every((tabId) => open.has(tabId))) runLocalToastAction(id, 'dismiss');
}

function offerLost(store: ChromeStore, closed: ClosedUndo, ids: string[], what: string): void {
  const tabs = closed.tabs.filter(({ value }) => ids.includes(value.id));
  if (tabs.length === 0) return;
  const name = pageName(tabs[0]!.value);
  offer(store, { ...closed, tabs, seed: null }, new Map(), {
    title: 'Closed in another window',
    meta: `${tabs.length === 1 ? name : `${name} and ${tabs.length - 1} more`}: ${what}.`,
    lifetime: 'sticky',
  });
}

/** Reopens tabs that another window has closed, with the text typed in them here. */
export function bringBackLost(): void {
  for (const [id, { isLost }] of cards) if (isLost) runLocalToastAction(id, 'undo');
}

/** Restores a closed tab through its card. False if the tab has no card. */
export function undoClosed(entryId: string): boolean {
  const card = [...cards].find(([, { entries }]) => entries.includes(entryId));
  return card !== undefined && runLocalToastAction(card[0], 'undo');
}

/** The ID and position that a closed tab had in this window. */
export const placeOfClosed = (entryId: string): { tabId: string; index: number } =>
  places.get(entryId) ?? { tabId: '', index: Number.POSITIVE_INFINITY };

function offer(
  store: ChromeStore,
  closed: ClosedUndo,
  remembered: Remembered,
  words: Pick<Toast, 'title' | 'meta' | 'lifetime' | 'durationMs'>,
): void {
  const id = `${CLOSED}${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
  const entries = [...remembered.values()].flatMap((entry) => entry?.id ?? []);
  cards.set(id, { closed, entries, isLost: words.lifetime === 'sticky' });
  for (const { value, index } of closed.tabs) {
    const entry = remembered.get(value.id);
    if (entry) places.set(entry.id, { tabId: value.id, index });
  }
  registerLocalToastAction(id, (actionId) => {
    cards.delete(id);
    if (actionId === 'undo') {
      for (const [tabId, entry] of remembered) browsingHistory().restoreTabNavigation(tabId, entry?.navigation);
      for (const entry of entries) browsingHistory().takeRecentlyClosed(entry); // the tab is no longer closed
      for (const { value } of closed.apps) verdicts().unexcludeOrigin(appHomeUrl(value) ?? ''); // removing the app had excluded it
      store.dispatch((state) => restoreClosed(state, closed));
    }
    navRef.current?.endClosed(idsOf(closed));
    store.dispatch(({ toasts }) => ({ toasts: dismissToast(toasts, id) }));
  });
  store.dispatch(({ toasts }) => ({
    toasts: upsertToast(toasts, {
      id,
      kind: 'info',
      ...words,
      actions: [{ id: 'undo', label: 'Undo', primary: true }],
    }),
  }));
}

const idsOf = ({ tabs }: ClosedUndo): string[] => tabs.map(({ value }) => value.id);
