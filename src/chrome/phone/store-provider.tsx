/** The frame's store on a phone: filled by the app, which also carries out what the user changes in it. */
import { host } from '#host';
import { type ReactNode, useEffect, useMemo, useRef } from 'react';
import { windowFilled } from '../state/first-state.ts';
import { setMobileDockMedia } from '../state/dock-status.ts';
import { createChromeStore } from '../state/store.ts';
import { DispatchCtx, StateCtx } from '../state/store-context.ts';
import type { ChromePatch, ChromeState, Dispatch } from '../state/types.ts';
import { actionToInvoke } from './app-carries-out.ts';

/** How long after the request a new tab counts as the requested one. */
const NEW_TAB_MS = 5000;

export function PhoneStoreProvider({ children }: { children: ReactNode }) {
  const store = useMemo(() => createChromeStore(), []);
  const asked = useRef<{ group: string; known: Set<string>; until: number } | null>(null);
  const dispatch = useMemo(
    (): Dispatch => (action) => {
      const now = store.getState();
      const patch = typeof action === 'function' ? action(now) : action;
      const wanted = actionToInvoke(now, patch);
      if (!wanted) return store.dispatch(patch);
      // What the patch changes in the frame itself, such as closing a menu, still applies.
      if (!patch.tabPatch && patch.ui) store.dispatch({ ui: patch.ui });
      if (wanted.group) {
        const known = new Set(now.tabs.map(({ id }) => id));
        asked.current = { group: wanted.group, known, until: Date.now() + NEW_TAB_MS };
      }
      void host.phone?.tell(wanted.command as 'new-tab', wanted.args as { url: string });
    },
    [store],
  );
  useEffect(() => {
    const { bridge } = host;
    bridge.subscribe?.((patch) => {
      store.dispatch(patch as ChromePatch);
      const wish = asked.current;
      const tab = wish && (patch as Partial<ChromeState>).tabs?.find(({ id }) => !wish.known.has(id));
      if (wish && tab) {
        asked.current = null;
        if (tab.group !== wish.group && Date.now() < wish.until)
          void host.phone?.tell('move-tab', { tabId: tab.id, appId: wish.group });
      }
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
