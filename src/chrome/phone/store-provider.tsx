/** The frame's store on a phone: filled by the app, which also carries out what the user changes in it. */
import { host } from '#host';
import { type ReactNode, useEffect, useMemo } from 'react';
import { windowFilled } from '../state/first-state.ts';
import { setMobileDockMedia } from '../state/dock-status.ts';
import { createChromeStore } from '../state/store.ts';
import { DispatchCtx, StateCtx } from '../state/store-context.ts';
import type { ChromePatch, Dispatch } from '../state/types.ts';
import { actionToInvoke } from './app-carries-out.ts';

export function PhoneStoreProvider({ children }: { children: ReactNode }) {
  const store = useMemo(() => createChromeStore(), []);
  const dispatch = useMemo(
    (): Dispatch => (action) => {
      const now = store.getState();
      const patch = typeof action === 'function' ? action(now) : action;
      const wanted = actionToInvoke(now, patch);
      if (!wanted) return store.dispatch(patch);
      // What it says about the frame itself, like a menu that closes, holds all the same.
      if (!patch.tabPatch && patch.ui) store.dispatch({ ui: patch.ui });
      void host.phone?.tell(wanted.command as 'new-tab', wanted.args as { url: string });
    },
    [store],
  );
  useEffect(() => {
    const { bridge } = host;
    bridge.subscribe?.((patch) => {
      store.dispatch(patch as ChromePatch);
      if (patch.tabs) windowFilled();
    });
    bridge.onMediaPlayback?.(setMobileDockMedia);
  }, [store]);
  return (
    <StateCtx value={store}>
      <DispatchCtx value={dispatch}>{children}</DispatchCtx>
    </StateCtx>
  );
}
