// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { EARLY_KEYS, type EarlyKey, HEARS_KEYS } from '../../../shared/guest-wire.ts';
import { letterKey } from '../../../shared/page-key.ts';
import { commandNamed } from '../../commands/index.ts';
import { Keys } from '../../content/keyboard/keys.ts';
import { windowFilled } from '../../state/first-state.ts';
import { createChromeStore } from '../../state/store.ts';
import { DispatchCtx, StateCtx } from '../../state/store-context.ts';
import { CommandNamed } from '../../state/use-command.ts';
import { CmdK } from './palette.tsx';

test('addresses typed before the window hears keys open in order', async () => {
  const vantle = { invoke: async () => null, onHistoryWritten() {} };
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true, vantle });
  const store = createChromeStore();
  const early = ['Ctrl+L', ...'alpha.test', 'Enter', 'Ctrl+L', ...'be'].map((key, time): EarlyKey => {
    const command = key === 'Ctrl+L' ? 'focus-omni' : null;
    return { key: key.length === 1 ? letterKey(key) : { ...letterKey(key), text: undefined }, time, command };
  });
  document.addEventListener(HEARS_KEYS, () => document.dispatchEvent(new CustomEvent(EARLY_KEYS, { detail: early })));
  const box = document.body.appendChild(document.createElement('div'));
  await act(async () =>
    createRoot(box).render(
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
  expect(store.getState().ui.cmdk).toBe(false);
  await act(async () => windowFilled());
  expect(store.getState().tabs.map(({ url }) => url)).toEqual(['https://alpha.test']);
  expect(box.querySelector('input')?.value).toBe('be');
});
