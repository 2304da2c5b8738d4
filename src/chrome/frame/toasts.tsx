/*
 * Shows the store's toasts as a stack of cards and handles their buttons and timeouts. The layer
 * filters the list, passes it through a transition that keeps leaving cards for a while, and draws
 * one card per row. A button press, the close button and the timer all end in the card's `act`,
 * which decides whether the update bridge, local code or the desktop host answers. The timer
 * restarts whenever the toast's record is replaced.
 */
import { host } from '#host';
import { X } from 'lucide-react';
import { useEffect, useMemo, useRef } from 'react';
import { DOWNLOADS_TOAST_ID } from '../../shared/bridge/downloads.ts';
import type { DownloadRecord, Toast, ToastAction } from '../../shared/records.ts';
import { CHAT_APP_ID } from '../../shared/chrome-config.ts';
import { paneOf } from '../../shared/split.ts';
import { UPDATE_INSTALL_ACTION } from '../../shared/update-toast.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { dismissToast, runLocalToastAction } from '../state/toast-model.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Surface } from '../ui/surface.tsx';
import { type TransitionRow, useListTransition } from '../ui/transitions.tsx';
import './toasts.css';

/**
 * The fields a card reads from a download. `pct` is used only while `state` is "progressing".
 */
type ToastDownload = Pick<DownloadRecord, 'id' | 'name'> & {
  pct?: number;
  meta?: string;
  state: string;
  actions?: ToastAction[];
};

/**
 * Used when a toast has no duration of its own. The two limits below apply to the final value in
 * milliseconds.
 */
const DEFAULT_MS = 6000;
const MIN_MS = 1000;
const MAX_MS = 30_000;

export function ToastLayer() {
  const toasts = useStore((state) => state.toasts);
  // In a private window the downloads toast stays even with the panel open.
  const isListed = useStore(({ ui, privateWindow }) => ui.panel?.kind === 'downloads' && !privateWindow);
  const shown = useMemo(
    () => (isListed ? dismissToast(toasts, DOWNLOADS_TOAST_ID) : toasts), // the toast would cover what the panel shows
    [toasts, isListed],
  );
  // True when chat is open in the panel, or when a chat tab is active or sits in a split pane. It
  // only switches a class on the layer.
  const isOverChat = useStore(
    (state) =>
      state.ui.panel?.kind === 'chat' ||
      state.tabs.some(({ id, app }) => app === CHAT_APP_ID && (id === state.activeTabId || paneOf(state, id) !== null)),
  );
  const rows = useListTransition(shown);
  // Tests the rows and not `shown`, so the last card can finish its exit after the list is already
  // empty.
  if (rows.length === 0) return null;
  return (
    <section className={`toast-layer ${isOverChat ? 'over-chat' : ''}`} aria-label="Notices" aria-live="polite">
      {rows.toReversed().map((row) => (
        <ToastCard key={row.item.id} {...row} />
      ))}
    </section>
  );
}

/**
 * With exactly one download, the card's own bar is left out, because that download's row draws
 * one. With none or several, the card shows the overall progress.
 */
function ToastCard({ item: toast, cls }: TransitionRow<Toast>) {
  const downloads = (toast.downloads ?? []) as ToastDownload[];
  const dispatch = useDispatch();
  // Tries three routes in order. Installing an update goes to the bridge, and this code leaves the
  // toast open. Next, `runLocalToastAction` may claim the action by returning true, and then the
  // desktop isn't told. Anything else is sent to the desktop with the toast's id.
  const act = (actionId: string) => {
    if (actionId === UPDATE_INSTALL_ACTION && toast.kind === 'update')
      host.desktop?.bridge.installUpdate().catch(() => {});
    else if (!runLocalToastAction(toast.id, actionId)) {
      host.desktop?.tell('toast-action', { id: toast.id, actionId });
      // A toast closes once it is answered, no matter what sent it. The downloads toast stays: a file can be opened and then shown in its
      // folder.
      if (!downloads.some(({ actions = [] }) => actions.some(({ id }) => id === actionId)))
        dispatch(({ toasts }) => ({ toasts: dismissToast(toasts, toast.id) }));
    }
  };
  // A timeout on a downloads toast reports "seen", while its close button reports "dismiss", so
  // the receiver can tell the two apart.
  const hold = useDismissTimer(toast, cls === 'exit', () => act(downloads.length > 0 ? 'seen' : 'dismiss'));
  return (
    <Surface variant="toast" className={`toast ${toast.kind} ${cls}`} data-id={`toast-${toast.id}`} {...hold}>
      <header>
        <strong>{toast.title}</strong>
        <IconButton label="Dismiss" onClick={() => act('dismiss')}>
          <X />
        </IconButton>
      </header>
      {toast.state === 'progressing' && downloads.length !== 1 ? <Bar pct={toast.pct} /> : null}
      {toast.meta ? <p>{toast.meta}</p> : null}
      {downloads.length > 0 ? (
        <div className="toast-downloads scrolls">
          {downloads.map((row) => (
            <div key={row.id}>
              <div className="toast-download">
                <span className="cut" data-tip={row.name}>
                  {row.name}
                </span>
                <small>{row.meta}</small>
              </div>
              {row.state === 'progressing' ? <Bar pct={row.pct} /> : null}
              <Actions actions={row.actions} onAct={act} />
            </div>
          ))}
        </div>
      ) : null}
      <Actions actions={toast.actions} onAct={act} />
    </Surface>
  );
}

/**
 * A missing `pct` counts as 0. The announced value is rounded but the width isn't: 42.6 is read as
 * 43 and drawn at 42.6%.
 */
const Bar = ({ pct = 0 }: { pct?: number }) => (
  <div
    className="toast-bar"
    role="progressbar"
    aria-label="Progress"
    aria-valuenow={Math.round(pct)}
    aria-valuemin={0}
    aria-valuemax={100}
  >
    <i style={{ width: `${pct}%` }} />
  </div>
);

function Actions({ actions = [], onAct }: { actions?: ToastAction[]; onAct(id: string): void }) {
  if (actions.length === 0) return null;
  return (
    <div className="toast-actions">
      {actions.map(({ id, label, primary }) => (
        <button key={id} type="button" className={`button ${primary ? 'primary' : ''}`} onClick={() => onAct(id)}>
          {label}
        </button>
      ))}
    </div>
  );
}

/** Dismisses a toast after a while. The timer stops while the card is hovered or focused, and then starts over. */
function useDismissTimer(toast: Toast, leaving: boolean, dismiss: () => void) {
  const { lifetime, durationMs = DEFAULT_MS } = toast;
  // `dismiss` is a new function on every render. Keeping the newest one in a ref lets a running
  // timer call it without being restarted by each render.
  const latest = useRef(dismiss);
  useEffect(() => {
    latest.current = dismiss;
  });
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const runs = lifetime === 'auto' && !leaving;
  // A ref is enough because nothing drawn depends on it; `read` calls `start` itself after
  // changing it.
  const isRead = useRef(false);
  const stop = () => clearTimeout(timer.current);
  // Clears the old timer first, so at most one is pending. The duration is clamped: 200 becomes
  // 1000, 6000 stays, and 90,000 becomes 30,000.
  const start = () => {
    stop();
    if (runs && !isRead.current)
      timer.current = setTimeout(() => latest.current(), Math.min(MAX_MS, Math.max(MIN_MS, durationMs)));
  };
  // Runs again for a new `toast` object, so an updated toast gets its full time. When the card
  // begins to leave, `runs` turns false: the cleanup stops the timer and `start` sets no other.
  useEffect(() => {
    start();
    return stop;
  }, [runs, toast]);
  const read = (reads: boolean) => () => {
    isRead.current = reads;
    start();
  };
  return { onPointerEnter: read(true), onPointerLeave: read(false), onFocus: read(true), onBlur: read(false) };
}
