// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { sharedTime } from '../../../shared/press-time.ts';
import type { ChromeStore } from '../../state/store.ts';
import type { TabPage } from '../tab-page.ts';
import { ChosenPlace } from './chosen-place.ts';

test('the last click decides which half of a split view has the keyboard, whatever the engine does and however late we hear of it', async () => {
  const tabs = ['one', 'two'].map((id) => ({ id, url: 'https://alpha.test/' }));
  let state = { tabs, apps: [], groups: [], activeTabId: 'one', split: { left: 'one', right: 'two', ratio: 0.5 } };
  let given = '';
  /** What a page still has to tell when the frame asks it something. */
  let untold = () => {};
  const place = new ChosenPlace({
    store: {
      getState: () => state,
      dispatch: (patch: object) => void (state = { ...state, ...patch }),
    } as unknown as ChromeStore,
    // All tabs share this page. `came` awaits `run`, so `untold` acts between its two checks.
    of: () => ({ front: { run: async () => untold() } }) as unknown as TabPage,
    give: () => void (given = state.activeTabId),
  });
  document.body.innerHTML = '<div data-tab-frame="two"><input></div>';
  const field = document.querySelector('input')!;

  const before = sharedTime();
  field.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  expect(state.activeTabId).toBe('two');
  // It is older than the press on the field, so `choose` returns before selecting anything.
  place.choose('one', before - 100); // an earlier click
  // Tab one isn't in use and the settling time hasn't passed, so `came` focuses the clicked field
  // again.
  await place.came('one', sharedTime());
  expect(state.activeTabId).toBe('two');
  expect(document.activeElement).toBe(field);

  // A press outside an input clears the remembered field, so the keyboard is returned through
  // `give`, with two still active.
  document.querySelector('div')!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  await place.came('one', sharedTime());
  expect(given).toBe('two');

  given = '';
  // The click on one is reported only while `came` waits. Its second check then finds one in use
  // and takes nothing back.
  untold = () => place.choose('one', sharedTime());
  await place.came('one', sharedTime());
  expect(state.activeTabId).toBe('one');
  expect(given).toBe('');
  place.end();
});
