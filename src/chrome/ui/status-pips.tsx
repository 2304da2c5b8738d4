import { CircleAlert, MessageCircleMore, Pause, Play } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, type PointerEvent, useSyncExternalStore } from 'react';
import {
  type DockStatus,
  dockStatusSnapshot,
  recoverDockTab,
  subscribeDockStatus,
  toggleDockMedia,
} from '../state/dock-status.ts';
import { selectTab } from '../state/app-model.ts';
import { useStore } from '../state/store-context.ts';
import { useDock } from './use-dock.ts';

export const useDockStatus = (): DockStatus => useSyncExternalStore(subscribeDockStatus, dockStatusSnapshot);

/** Small buttons on the icon of some tabs, which lead to the page that failed, asks something, or is playing. */
export function StatusPips({ tabIds }: { tabIds: string[] }) {
  const { failures, questions, media } = useDockStatus();
  const active = useStore(({ activeTabId }) => activeTabId);
  const change = useDock();
  const failed = tabIds.find((id) => failures.has(id));
  const asking = tabIds.find((id) => questions.has(id) && id !== active);
  const playing = tabIds.find((id) => media.has(id));
  return (
    <>
      {failed ? (
        <Pip className="failed" label="Page error — reload" onAct={() => recoverDockTab(failed)}>
          <CircleAlert />
        </Pip>
      ) : null}
      {asking ? (
        <Pip
          className="asking"
          label="Waiting for your answer — show"
          onAct={() => change((dock) => selectTab(dock, asking))}
        >
          <MessageCircleMore />
        </Pip>
      ) : null}
      {playing ? (
        media.get(playing)?.state === 'playing' ? (
          <Pip className="media" tip="Media playing — pause" label="Pause media" onAct={() => toggleDockMedia(playing)}>
            <Pause />
          </Pip>
        ) : (
          <Pip className="media" tip="Media paused — play" label="Play media" onAct={() => toggleDockMedia(playing)}>
            <Play />
          </Pip>
        )
      ) : null}
    </>
  );
}

type PipProps = { className: string; label: string; tip?: string; onAct(): void; children: React.ReactNode };

function Pip({ className, label, tip = label, onAct, children }: PipProps) {
  const stop = (event: PointerEvent | MouseEvent | KeyboardEvent) => event.stopPropagation();
  return (
    <button
      type="button"
      className={`pip ${className}`}
      aria-label={label}
      data-tip={tip}
      data-no-drag=""
      onPointerDown={stop}
      onMouseDown={(event) => {
        stop(event);
        event.preventDefault(); // the user may be typing in the page
      }}
      onKeyDown={(event) => (event.key === 'Enter' || event.key === ' ') && stop(event)}
      onClick={(event) => {
        stop(event);
        onAct();
      }}
    >
      {children}
    </button>
  );
}
