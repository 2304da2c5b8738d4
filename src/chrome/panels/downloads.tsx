/*
 * Lists the downloads held in the store, with buttons that fit the state of each one. The
 * component changes no download itself: act sends the request to the host, and the rows follow the
 * store. A private window gets a short explanation instead of the list. Closing the list also
 * dismisses the downloads notification.
 */
import { useEffect } from 'react';
import { fileSize } from '../../shared/file-size.ts';
import { DOWNLOADS_TOAST_ID, type DownloadAction } from '../../shared/bridge/downloads.ts';
import type { DownloadRecord } from '../../shared/records.ts';
import { tell } from '../host/vantle.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { dismissToast } from '../state/toast-model.ts';
import './panels.css';

/**
 * The id is left out for actions that concern no single download, such as openFolder and clear.
 */
const act = (action: DownloadAction, id?: string) => tell('download-action', { action, id });

export function Downloads() {
  return useStore((state) => state.privateWindow) ? (
    <p className="panel-empty downloads-private" data-id="downloads-panel">
      Private windows keep no list of downloads. The files are in your downloads folder.
    </p>
  ) : (
    <List />
  );
}

/**
 * Kept apart from Downloads so that a private window neither reads the list nor runs
 * useNoticeSeen. Clear is disabled while every download is in progress, which is also true of an
 * empty list.
 */
function List() {
  const downloads = useStore((state) => state.downloads);
  useNoticeSeen();
  return (
    <div className="panel-page downloads" data-id="downloads-panel">
      <div className="panel-tools">
        <span>
          {downloads.length} download{downloads.length === 1 ? '' : 's'}
        </span>
        <span className="spacer" />
        <button type="button" className="button" onClick={() => act('openFolder')}>
          Open folder
        </button>
        <button
          type="button"
          className="button"
          disabled={downloads.every(({ state }) => state === 'progressing')}
          onClick={() => act('clear')}
        >
          Clear
        </button>
      </div>
      {downloads.length === 0 ? <p className="panel-empty">No downloads yet.</p> : null}
      {downloads.map((download) => (
        <Row key={download.id} download={download} />
      ))}
    </div>
  );
}

/** Dismisses the downloads notification, since the user has now seen everything it says. */
function useNoticeSeen(): void {
  const dispatch = useDispatch();
  // The work is in the cleanup, so it happens when the panel closes, not when it opens. That way
  // it also covers downloads that finished while the list was visible.
  useEffect(
    () => () => {
      // Both steps are needed: the first informs the host, the second removes the toast from this
      // window's own state.
      tell('toast-action', { id: DOWNLOADS_TOAST_ID, actionId: 'seen' });
      dispatch(({ toasts }) => ({ toasts: dismissToast(toasts, DOWNLOADS_TOAST_ID) }));
    },
    [dispatch],
  );
}

/**
 * A reason replaces the usual text below the name. States other than progressing and completed are
 * shown by their own name and have no buttons.
 */
function Row({ download: { id, name, state, received, total, reason } }: { download: DownloadRecord }) {
  // 50 of 200 bytes gives 25. With a total of 0 the result is null, and the row shows only the
  // bytes received, without a bar.
  const pct = total > 0 ? Math.round((received / total) * 100) : null; // not every server reports the total size
  return (
    <div className="panel-row">
      <div className="panel-text">
        <span className="cut" data-tip={name}>
          {name}
        </span>
        {state === 'progressing' && pct !== null ? <progress value={pct} max={100} aria-label={name} /> : null}
        <small>
          {reason ??
            (state === 'progressing'
              ? `${pct === null ? '' : `${pct}% · `}${fileSize(received)}`
              : state === 'completed'
                ? fileSize(total || received)
                : state)}
        </small>
      </div>
      {state === 'progressing' ? (
        <button type="button" className="button" aria-label={`Cancel ${name}`} onClick={() => act('cancel', id)}>
          Cancel
        </button>
      ) : null}
      {state === 'completed' ? (
        <>
          <button type="button" className="button" aria-label={`Open ${name}`} onClick={() => act('open', id)}>
            Open
          </button>
          <button
            type="button"
            className="button"
            aria-label={`Show ${name} in its folder`}
            onClick={() => act('showInFolder', id)}
          >
            Show
          </button>
        </>
      ) : null}
    </div>
  );
}
