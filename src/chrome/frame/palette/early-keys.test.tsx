// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test } from 'vitest';
import { EARLY_KEYS, type EarlyKey, HEARS_KEYS } from '../../../shared/guest-wire.ts';
import { letterKey, type TimedKey } from '../../../shared/page-key.ts';
import { commandNamed } from '../../commands/index.ts';
import { Keys } from '../../content/keyboard/keys.ts';
import { pageHasToldAll, pageIsLeft } from '../../content/keyboard/left-page.ts';
import { ADDRESS, takeForField } from '../../content/keyboard/opened-fields.ts';
import { windowFilled } from '../../state/first-state.ts';
import { createChromeStore } from '../../state/store.ts';
import { DispatchCtx, StateCtx } from '../../state/store-context.ts';
import { CommandNamed } from '../../state/use-command.ts';
import { CmdK } from './palette.tsx';

async function drawPalette() {
  const vantle = { invoke: async () => null, onHistoryWritten() {} };
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true, vantle });
  const store = createChromeStore();
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  onTestFinished(() => act(async () => root.unmount()));
  await act(async () =>
    root.render(
      <CommandNamed value={commandNamed}>
        <StateCtx value={store}>
          <DispatchCtx value={store.dispatch}>
            <Keys />
            <CmdK />
          </DispatchCtx>
        </StateCtx>
      </CommandNamed>,
    ),
  );
  return { store, box };
}

test('addresses typed before the window hears keys open in order', async () => {
  const early = ['Ctrl+L', ...'alpha.test', 'Enter', 'Ctrl+L', ...'be'].map((key, time): EarlyKey => {
    const command = key === 'Ctrl+L' ? 'focus-omni' : null;
    return { key: key.length === 1 ? letterKey(key) : { ...letterKey(key), text: undefined }, time, command };
  });
  const tell = () => document.dispatchEvent(new CustomEvent(EARLY_KEYS, { detail: early }));
  document.addEventListener(HEARS_KEYS, tell, { once: true });
  const { store, box } = await drawPalette();
  expect(store.getState().ui.cmdk).toBe(false);
  await act(async () => windowFilled());
  expect(store.getState().tabs.map(({ url }) => url)).toEqual(['https://alpha.test']);
  expect(box.querySelector('input')?.value).toBe('be');
});

test('an address that was entered opens even if the user clicks elsewhere before its last letter arrives', async () => {
  const { store, box } = await drawPalette();
  const type = (key: TimedKey['key'], time: number) => act(async () => void takeForField(ADDRESS, { key, time }));
  pageIsLeft();
  await act(async () => store.dispatch({ ui: { cmdk: true } }));
  for (const [time, letter] of [...'alpha.tes'].entries()) await type(letterKey(letter), time);
  await type({ ...letterKey('Enter'), text: undefined }, 10);
  const click = new MouseEvent('mousedown', { bubbles: true, cancelable: true });
  await act(async () => void box.querySelector('.cmdk-scrim')!.dispatchEvent(click));
  await type(letterKey('t'), 9);
  await act(async () => pageHasToldAll());
  expect(store.getState().tabs.map(({ url }) => url)).toEqual(['https://alpha.test']);
  expect(store.getState().ui.cmdk).toBe(false);
});
