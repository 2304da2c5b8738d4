// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ChromeTab } from '../../shared/records.ts';
import { mkTab } from './app-model.ts';
import { createChromeStore, initialState } from './store.ts';
import { StateCtx, useStore, useTab } from './store-context.ts';

const tabs = ['https://a.test/', 'https://b.test/', 'https://c.test/'].map((url) => mkTab(url));
const [a, b, c] = tabs as [ChromeTab, ChromeTab, ChromeTab];

test('patches change only what they name and keep the split valid', () => {
  const store = createChromeStore({
    ...initialState,
    tabs,
    activeTabId: a.id,
    split: { left: a.id, right: b.id, ratio: 0.5 },
  });
  store.dispatch({ ui: { cmdk: true } });
  store.dispatch({ ui: { find: true } });
  expect(store.getState().ui).toMatchObject({ cmdk: true, find: true });
  store.dispatch({ activeTabId: c.id });
  expect(store.getState().split).toMatchObject({ left: c.id, right: b.id });
  store.dispatch({ tabPatch: { id: b.id, patch: { crashed: true } } });
  expect(store.getState()).toMatchObject({ split: null, tabs: [{}, { crashed: true }, {}] });
});

test('a component rerenders only when the state it reads changes', async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  const store = createChromeStore({ ...initialState, tabs, activeTabId: a.id });
  const renders: Record<string, number> = {};
  const Row = ({ id }: { id: string }) => {
    renders[id] = (renders[id] ?? 0) + 1;
    return <p>{useTab(id)?.title}</p>;
  };
  const List = () => {
    renders.list = (renders.list ?? 0) + 1;
    return useStore((state) => state.tabs.map(({ id }) => id)).map((id) => <Row key={id} id={id} />);
  };
  const place = document.createElement('div');
  await act(async () =>
    createRoot(place).render(
      <StateCtx value={store}>
        <List />
      </StateCtx>,
    ),
  );
  const heard = vi.fn();
  store.subscribe(heard);
  await act(async () => store.dispatch({ tabPatch: { id: b.id, patch: { title: 'New' } } }));
  await act(async () => store.dispatch({ tabPatch: { id: b.id, patch: { title: 'New' } } }));
  expect(place.textContent).toBe('New');
  expect(renders).toEqual({ list: 1, [a.id]: 1, [b.id]: 2, [c.id]: 1 });
  expect(heard).toHaveBeenCalledTimes(1);
});
