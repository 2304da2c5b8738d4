/**
 * Gives a reopened tab its way back: the saved pages are loaded from the oldest to the newest, so that the engine has real
 * entries for Back and Forward, and then the tab steps back to the page it showed.
 */
import {
  type ClosedFormState,
  type ClosedTabNavigation,
  type ClosedTabScroll,
  normalizeClosedNavigation,
} from '../state/closed-navigation.ts';

export type ReplayStep =
  | { kind: 'load'; url: string }
  | { kind: 'back' }
  | { kind: 'done'; url?: string; scroll?: ClosedTabScroll; form?: ClosedFormState; instead?: string };

/** `position` is the entry whose arrival comes next. */
type Replay = { navigation: ClosedTabNavigation; phase: 'loading' | 'backing'; position: number };

const pending = new Map<string, Replay>();

/** The address that the new tab must load first; null when its own will do. */
export function beginClosedTabNavigationReplay(tabId: string, value: unknown): string | null {
  const navigation = normalizeClosedNavigation(value);
  if (!navigation) return null;
  const { entries, index, scroll, form } = navigation;
  if (entries.length === 1 && !scroll?.[index] && !form) return null;
  pending.set(tabId, { navigation, phase: 'loading', position: 0 });
  return entries.length > 1 ? entries[0]! : null;
}

/** What to do now that the tab has arrived at an address; null when it replays nothing. */
export function advanceClosedTabNavigationReplay(tabId: string, committedUrl: string): ReplayStep | null {
  const replay = pending.get(tabId);
  if (!replay) return null;
  const {
    navigation: { entries, index, scroll, form },
    phase,
    position,
  } = replay;
  // A page that leads elsewhere now: what was saved no longer fits, and the page that was closed is still to come.
  if (entries[position] !== committedUrl) return end(tabId, position === index ? {} : { instead: entries[index] });
  if (phase === 'loading' && position < entries.length - 1) {
    pending.set(tabId, { ...replay, position: position + 1 });
    return { kind: 'load', url: entries[position + 1]! };
  }
  if (position > index) {
    pending.set(tabId, { ...replay, phase: 'backing', position: position - 1 });
    return { kind: 'back' };
  }
  return end(tabId, { url: committedUrl, ...(scroll?.[index] && { scroll: scroll[index] }), ...(form && { form }) });
}

export const isClosedTabNavigationReplay = (tabId: string): boolean => pending.has(tabId);
export const cancelClosedTabNavigationReplay = (tabId: string): void => void pending.delete(tabId);

function end(tabId: string, found: Omit<Extract<ReplayStep, { kind: 'done' }>, 'kind'>): ReplayStep {
  pending.delete(tabId);
  return { kind: 'done', ...found };
}
