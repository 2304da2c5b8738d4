/**
 * How components read and change the store. A component names what it needs, `useStore((state) => state.activeTabId)`, and renders again
 * only when that changes. `useStore()` returns everything and renders on every change, so only roots should use it.
 */
import { createContext, useContext, useRef, useSyncExternalStore } from 'react';
import type { ChromeTab } from '../../shared/records.ts';
import { type ChromeStore, createChromeStore } from './store.ts';
import type { ChromeState, Dispatch } from './types.ts';

export const StateCtx = createContext<ChromeStore>(createChromeStore());
export const DispatchCtx = createContext<Dispatch>(() => {});

/** A selected value counts as unchanged if it is the same, or a list or record with the same members. */
export function useStore(): ChromeState;
export function useStore<T>(select: (state: ChromeState) => T, same?: (a: T, b: T) => boolean): T;
export function useStore(select: (state: ChromeState) => unknown = everything, same = sameMembers): unknown {
  const store = useContext(StateCtx);
  const kept = useRef<{ state: ChromeState; select: unknown; value: unknown }>(undefined);
  const read = () => {
    const state = store.getState();
    const last = kept.current;
    if (last?.state === state && last.select === select) return last.value;
    const fresh = select(state);
    const value = last && same(last.value, fresh) ? last.value : fresh;
    kept.current = { state, select, value };
    return value;
  };
  return useSyncExternalStore(store.subscribe, read, read);
}

/** Changes the store, remembers closed tabs, and offers to reopen them. */
export const useDispatch = (): Dispatch => useContext(DispatchCtx);

/** For event handlers: reads the newest state without causing renders. */
export const useGetState = (): (() => ChromeState) => useContext(StateCtx).getState;

export const useTab = (id: string | null): ChromeTab | null => useStore((state) => tabById(state.tabs, id));

const indexes = new WeakMap<ChromeTab[], Map<string, ChromeTab>>();

/** Hundreds of rows look up tabs after each change, so the list is indexed once. */
export function tabById(tabs: ChromeTab[], id: string | null): ChromeTab | null {
  if (id === null) return null;
  let index = indexes.get(tabs);
  if (!index) indexes.set(tabs, (index = new Map(tabs.map((tab) => [tab.id, tab]))));
  return index.get(id) ?? null;
}

const everything = (state: ChromeState) => state;

function sameMembers(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (!isPlain(a) || !isPlain(b) || Array.isArray(a) !== Array.isArray(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && Object.is(a[key as keyof typeof a], b[key as keyof typeof b]))
  );
}

function isPlain(value: unknown): value is object {
  return (
    Array.isArray(value) ||
    (typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype)
  );
}
