/** What a split view adds to its two pages: whose pane it is, the divider, and a picker in an empty pane. */
import { type PointerEvent, type RefObject, useRef } from 'react';
import { focusedPane, type Pane, paneFrameCss, paneRect, ratioFromDrag, setRatio } from '../../shared/split.ts';
import { pageName } from '../../shared/web-address.ts';
import { dockOf, selectTab } from '../state/app-model.ts';
import { useDispatch, useGetState, useStore, useTab } from '../state/store-context.ts';
import { appTile } from '../ui/app-tile.ts';
import { TileIcon } from '../ui/tile-icon.tsx';
import { SplitPicker } from './split-picker.tsx';

export function PaneChrome() {
  const split = useStore((state) => state.split);
  const layer = useRef<HTMLDivElement>(null);
  if (!split) return null;
  const emptyPane = { visible: true, leftPct: split.ratio * 100, widthPct: (1 - split.ratio) * 100 };
  return (
    <div className="panes" ref={layer}>
      <PaneFrame pane="left" tabId={split.left} />
      {split.right ? (
        <PaneFrame pane="right" tabId={split.right} />
      ) : (
        <SplitPicker {...paneFrameCss(emptyPane, true)} />
      )}
      <Divider ratio={split.ratio} layer={layer} />
    </div>
  );
}

/** Makes the tab the one in use, as a click in its page does. */
export function useFocusPane(tabId: string): () => void {
  const dispatch = useDispatch();
  const getState = useGetState();
  return () => dispatch(selectTab(dockOf(getState()), tabId));
}

function PaneFrame({ pane, tabId }: { pane: Pane; tabId: string }) {
  const tab = useTab(tabId);
  const place = useStore((state) => paneFrameCss(paneRect(state, tabId), true));
  const isFocused = useStore((state) => focusedPane(state) === pane);
  const focus = useFocusPane(tabId);
  if (!tab) return null;
  return (
    <div className={isFocused ? 'pane foc' : 'pane'} data-pane={pane} style={place}>
      <button
        type="button"
        className="pane-chip"
        data-pane-chip={pane}
        aria-pressed={isFocused}
        title={
          isFocused
            ? 'This pane has focus — tabs you pick land here'
            : 'Focus this pane, so the next tab you pick lands here'
        }
        onMouseDown={(event) => event.stopPropagation()}
        onClick={focus}
      >
        <TileIcon icon={tab.favicon} tile={appTile(tab.url)} letterSize={8} className="chip-icon" />
        <span className="cut" dir="auto">
          {pageName(tab)}
        </span>
      </button>
    </div>
  );
}

function Divider({ ratio, layer }: { ratio: number; layer: RefObject<HTMLDivElement | null> }) {
  const dispatch = useDispatch();
  const drag = useRef<{ x: number; frame: number } | null>(null);
  const end = () => {
    cancelAnimationFrame(drag.current?.frame ?? 0);
    drag.current = null;
    layer.current?.classList.remove('dragging');
  };
  const move = (event: PointerEvent) => {
    const current = drag.current;
    if (!current) return;
    current.x = event.clientX;
    current.frame ||= requestAnimationFrame(() => {
      current.frame = 0;
      const card = layer.current?.getBoundingClientRect();
      if (card) dispatch((state) => ({ split: setRatio(state, ratioFromDrag(current.x, card)) }));
    });
  };
  return (
    <>
      {/* Keeps the pages from taking the pointer during a drag. */}
      <div className="pane-drag-shield" />
      {/* biome-ignore lint/a11y/useSemanticElements: a rule cannot be dragged */}
      <div
        className="pane-div"
        role="separator"
        aria-orientation="vertical"
        aria-label="Pane width"
        tabIndex={0}
        aria-valuenow={Math.round(ratio * 100)}
        aria-valuemin={20}
        aria-valuemax={80}
        style={{ left: `${ratio * 100}%` }}
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          event.currentTarget.setPointerCapture(event.pointerId);
          drag.current = { x: event.clientX, frame: 0 };
          layer.current?.classList.add('dragging');
        }}
        onPointerMove={move}
        onPointerUp={end}
        onPointerCancel={end}
        onDoubleClick={() => dispatch((state) => ({ split: setRatio(state, 0.5) }))}
        onKeyDown={({ key }) => {
          const step = key === 'ArrowLeft' ? -0.05 : key === 'ArrowRight' ? 0.05 : 0;
          if (step) dispatch((state) => ({ split: setRatio(state, ratio + step) }));
        }}
      />
    </>
  );
}
