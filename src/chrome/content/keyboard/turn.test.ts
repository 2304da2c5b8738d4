// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { ChromeStore } from '../../state/store.ts';
import type { TabPage } from '../tab-page.ts';
import { pageHasToldAll, pageIsLeft } from './left-page.ts';
import { KeyboardTurn } from './turn.ts';

test('a page that never finishes loading gets the keyboard even if the last one, left meanwhile, still had letters to report', async () => {
  const drawn = Promise.withResolvers<void>();
  const focused: string[] = [];
  const page = {
    ...{ tabId: 'new', takesKeys: false, picture: drawn.promise, frame: document.createElement('div') },
    view: { on: () => () => {} }, // nothing happens to it again
    focus: () => focused.push('page'),
  };
  const state = { activeTabId: 'new', tabs: [], ui: {} };
  const turn = new KeyboardTurn({
    store: { getState: () => state } as unknown as ChromeStore,
    active: () => page as unknown as TabPage,
    of: () => undefined,
    all: () => [],
  });
  turn.give(page as unknown as TabPage, { isFirst: true });
  pageIsLeft();
  page.takesKeys = true;
  drawn.resolve();
  await new Promise((resolve) => setTimeout(resolve));
  expect(focused).toEqual([]);
  pageHasToldAll();
  await new Promise((resolve) => setTimeout(resolve));
  expect(focused).toEqual(['page']);
});
