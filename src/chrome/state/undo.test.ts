// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { closeTab, mkTab } from './app-model.ts';
import { browsingHistory } from './browsing-history.ts';
import { createChromeStore, initialState } from './store.ts';
import { offeringUndo } from './store-provider.tsx';
import { runLocalToastAction } from './toast-model.ts';

test('a closed tab is remembered, and Undo puts it back where it was, with its way back', () => {
  const tabs = ['a', 'b', 'c'].map((host) => ({ ...mkTab(`https://${host}.test/`), title: host }));
  const [, middle] = tabs;
  const store = createChromeStore({ ...initialState, tabs, activeTabId: middle!.id });
  for (const url of ['https://before.test/', 'https://b.test/']) browsingHistory().recordTabNavigation(middle!.id, url);

  offeringUndo(store)(closeTab(store.getState(), middle!.id));
  const { toasts } = store.getState();
  expect(toasts).toMatchObject([{ title: 'Tab closed', meta: 'b', lifetime: 'auto' }]);
  expect(browsingHistory().recentlyClosed()).toMatchObject([{ url: 'https://b.test/' }]);

  expect(runLocalToastAction(toasts[0]!.id, 'undo')).toBe(true);
  expect(store.getState()).toMatchObject({ tabs, activeTabId: middle!.id, toasts: [] });
  expect(browsingHistory().tabNavigation(middle!.id)).toMatchObject({ index: 1 });
  expect(runLocalToastAction(toasts[0]!.id, 'undo')).toBe(false);
});
