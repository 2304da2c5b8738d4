// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { addTab, closeApp, closeTab, mkApp, mkTab } from './app-model.ts';
import { browsingHistory } from './browsing-history.ts';
import { type ContentNav, navRef } from './refs.ts';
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

test('tabs closed one after another leave a few notices, the newest', () => {
  const tabs = ['a', 'b', 'c', 'd', 'e'].map((host) => ({ ...mkTab(`https://${host}.test/`), title: host }));
  const store = createChromeStore({ ...initialState, tabs, activeTabId: tabs[4]!.id });
  for (const { id } of tabs.slice(0, 4)) offeringUndo(store)(closeTab(store.getState(), id));
  expect(store.getState().toasts.map(({ meta }) => meta)).toEqual(['b', 'c', 'd']);
});

test.each([true, false])(
  'tabs whose pages are asked first close when they agree (%s), and nothing else that came meanwhile',
  async (agree) => {
    const app = { ...mkApp(0, 'Notes'), pinned: true };
    const tabs = [
      mkTab('https://a.test/'),
      mkTab('https://notes.test/1', app.id),
      mkTab('https://notes.test/2', app.id),
    ];
    const store = createChromeStore({ ...initialState, tabs, apps: [app], activeTabId: tabs[0]!.id });
    const answer = Promise.withResolvers<boolean>();
    navRef.current = { mayClose: () => answer.promise } as unknown as ContentNav;

    offeringUndo(store)(closeApp(store.getState(), app.id));
    store.dispatch((state) => addTab(state, 'https://new.test/'));
    answer.resolve(agree);
    await answer.promise;
    navRef.current = null;

    const { apps, activeTabId, toasts } = store.getState();
    const left = store.getState().tabs.map(({ url }) => url);
    expect(left).toEqual(
      agree
        ? ['https://a.test/', 'https://new.test/']
        : ['https://a.test/', 'https://new.test/', 'https://notes.test/1', 'https://notes.test/2'],
    );
    expect([apps.length, toasts.length]).toEqual(agree ? [0, 1] : [1, 0]);
    expect(activeTabId).toBe(store.getState().tabs[1]!.id);
  },
);
