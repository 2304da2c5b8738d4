/** Tells the main process how this window looks, for restoring it and for the list of closed windows. */
import type { WindowViewState } from '../../shared/records.ts';
import type { ChromeStore } from './store.ts';
import type { ChromeState } from './types.ts';
import { whenLeaving } from './when-leaving.ts';

const SETTLED_MS = 250;
type View = Omit<WindowViewState, 'activeTabId'> & { activeTabId: string | null };

export function keepViewWritten(store: ChromeStore, write: (view: View) => unknown): () => void {
  let seen = store.getState();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const send = () => {
    clearTimeout(timer);
    timer = undefined;
    const state = store.getState();
    if (state.tabs.length > 0) return write(viewOf(state));
  };
  const stopSaving = whenLeaving(() => timer && send());
  const stop = store.subscribe(() => {
    const before = seen;
    seen = store.getState();
    if (seen.activeTabId !== before.activeTabId || seen.tabs.length !== before.tabs.length) send();
    else if (
      seen.config !== before.config ||
      seen.split !== before.split ||
      seen.ui.fullscreen !== before.ui.fullscreen ||
      seen.fullscreenTabId !== before.fullscreenTabId ||
      seen.ui.panel !== before.ui.panel
    ) {
      clearTimeout(timer);
      timer = setTimeout(send, SETTLED_MS);
    }
  });
  return () => {
    stop();
    stopSaving();
    clearTimeout(timer);
  };
}

function viewOf({ activeTabId, split, config, ui, fullscreenTabId }: ChromeState): View {
  const { side, mode, autohide, width } = config;
  const visible = split ? [split.left, split.right] : [activeTabId];
  return {
    activeTabId,
    visibleTabIds: visible.filter((id) => id !== null),
    split,
    sidebar: { side, mode, autohide, width },
    // Not for a film: the window would come back without its buttons, and without the film filling it.
    fullscreen: ui.fullscreen && fullscreenTabId === null,
    panel: ui.panel?.isBrief ? null : ui.panel,
  };
}
