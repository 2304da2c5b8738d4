// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { ChromeStore } from '../../state/store.ts';
import { windowFilled } from '../../state/first-state.ts';
import type { TabPage } from '../tab-page.ts';
import { pageHasToldAll, pageIsLeft } from './left-page.ts';
import { KeyboardTurn } from './turn.ts';

/** Gives the keyboard to a new page, which can take it once it is drawn. */
function openPage() {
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
  const draw = () => {
    page.takesKeys = true;
    drawn.resolve();
    return settle();
  };
  return { focused, draw };
}

const settle = () => new Promise((resolve) => setTimeout(resolve));

test('the first page gets the keyboard only after the keys that came before the window could hear them', async () => {
  const { focused, draw } = openPage();
  await draw();
  expect(focused).toEqual([]);
  windowFilled();
  await settle();
  expect(focused).toEqual(['page']);
});

test('a page that never finishes loading gets the keyboard even if the last one, left meanwhile, still had letters to report', async () => {
  const { focused, draw } = openPage();
  pageIsLeft();
  await draw();
  expect(focused).toEqual([]);
  pageHasToldAll();
  await settle();
  expect(focused).toEqual(['page']);
});
