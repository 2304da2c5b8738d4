// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { ChromeStore } from '../state/store.ts';
import type { KeyboardTurn } from './keyboard/turn.ts';
import { Leaving } from './leaving.ts';
import type { TabPage } from './tab-page.ts';

test('of several pages, a busy one is asked last', async () => {
  vi.useFakeTimers();
  const asked: string[] = [];
  const of = (tabId: string) =>
    ({
      tabId,
      frame: document.createElement('div'),
      mayObject: true,
      responds: () => (tabId === 'busy' ? new Promise(() => {}) : Promise.resolve(true)),
      mayEnd: async () => asked.push(tabId) > 0,
    }) as unknown as TabPage;
  const keyboard = { giveAll: () => null } as unknown as KeyboardTurn;
  const closes = new Leaving({ store: {} as ChromeStore, keyboard, of }).mayClose(['busy', 'one', 'two'], 'window');
  await vi.runAllTimersAsync();
  expect([await closes, asked]).toEqual([true, ['one', 'two', 'busy']]);
  vi.useRealTimers();
});
