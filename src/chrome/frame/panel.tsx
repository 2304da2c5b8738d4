import { PanelBottom, PanelRight, X } from 'lucide-react';
import { type CSSProperties, type PointerEvent, type ReactNode, Suspense, useEffect, useRef, useState } from 'react';
import {
  effectivePanelPosition,
  isChromeFlush,
  isSidebarFloating,
  sidebarWidth,
  topBarHeight,
} from '../../shared/chrome-config.ts';
import type { PanelPos } from '../../shared/records.ts';
import { type PanelRecord, panelOf } from '../panels/index.tsx';
import { useDispatch, useStore } from '../state/store-context.ts';
import type { ChromeState } from '../state/types.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { IfFails } from '../ui/later.tsx';
import { useKeyboardInside } from '../ui/overlay/focus.ts';
import './panel.css';

const MIN = 160;
/** Always left for the rest of the window. */
const CHROME_MIN = 140;
const PAD = 8;
const BAR = 6;

/** The one tool that is docked beside or below the pages. The content card keeps its room free. */
export function Panels() {
  const kind = useStore(({ ui }) => ui.panel?.kind);
  const dispatch = useDispatch();
  const panel = panelOf(kind);
  const isUnknown = kind !== undefined && !panel;
  useEffect(() => {
    if (isUnknown) dispatch({ ui: { panel: null } }); // of another version of the program
  }, [isUnknown, dispatch]);
  if (!panel) return null;
  const { Content } = panel;
  return (
    <Panel key={kind} panel={panel}>
      {Content ? (
        <IfFails show={<p className="panel-empty">This could not be loaded. Try a new window.</p>}>
          <Suspense>
            <Content />
          </Suspense>
        </IfFails>
      ) : (
        <p className="panel-empty">This is not available yet.</p>
      )}
    </Panel>
  );
}

function Panel({ panel: { title, places }, children }: { panel: PanelRecord; children: ReactNode }) {
  const panel = useStore((state) => state.ui.panel);
  const frame = useStore(panelInsets);
  const dispatch = useDispatch();
  const box = useRef<HTMLElement>(null);
  const [dragging, setDragging] = useState(false);
  const hearKey = useKeyboardInside(box);
  if (!panel) return null;
  const { pos, top, left, right, bottom } = frame;
  const chat = panel.kind === 'chat';
  const turned = places.find((place) => place !== pos);

  const resize = (event: PointerEvent) => {
    if (!dragging) return;
    const edge = box.current!.getBoundingClientRect();
    const size =
      pos === 'bottom'
        ? edge.bottom - event.clientY
        : pos === 'left'
          ? event.clientX - edge.left
          : edge.right - event.clientX;
    const most = (pos === 'bottom' ? innerHeight : innerWidth - frame.docked) - CHROME_MIN;
    dispatch({ ui: { panel: { ...panel, size: Math.round(Math.max(MIN, Math.min(size, most))) } } });
  };
  const place: CSSProperties =
    pos === 'bottom'
      ? { left, right, bottom, height: panel.size }
      : { top: `calc(var(--fs-top) + ${top}px)`, bottom, [pos]: pos === 'left' ? left : right, width: panel.size };
  const bar: CSSProperties =
    pos === 'bottom'
      ? { left, right, bottom: bottom + panel.size, height: BAR }
      : {
          top: `calc(var(--fs-top) + ${top}px)`,
          bottom,
          [pos]: `calc(${pos === 'left' ? left : right} + ${panel.size}px)`,
          width: BAR,
        };
  return (
    <>
      <aside
        ref={box}
        className={`panel ${chat ? 'chat' : 'surface'}`}
        aria-label={chat ? 'Quib Chat sidebar' : title}
        style={place}
        tabIndex={-1}
        onKeyDown={hearKey}
        data-id={`panel-${panel.kind}`}
      >
        {chat ? null : (
          <header>
            <strong className="cut">{title}</strong>
            {turned ? (
              <IconButton
                label={`Dock ${turned}`}
                onClick={() => dispatch({ ui: { panel: { ...panel, pos: turned } } })}
              >
                {turned === 'bottom' ? <PanelBottom /> : <PanelRight />}
              </IconButton>
            ) : null}
            <IconButton label="Close" onClick={() => dispatch({ ui: { panel: null } })}>
              <X />
            </IconButton>
          </header>
        )}
        <div className="panel-body scrolls">{children}</div>
        {chat ? (
          <IconButton
            label="Close Chat companion"
            tip="Close Chat"
            className="panel-corner"
            onClick={() => dispatch({ ui: { panel: null } })}
          >
            <X />
          </IconButton>
        ) : null}
      </aside>
      <div
        className={`panel-bar ${pos}`}
        style={bar}
        onPointerMove={resize}
        onPointerUp={() => setDragging(false)}
        onPointerCancel={() => setDragging(false)}
        onPointerDown={(event) => {
          event.currentTarget.setPointerCapture(event.pointerId);
          setDragging(true);
        }}
      />
      {dragging ? (
        <div className="panel-shield" style={{ cursor: pos === 'bottom' ? 'ns-resize' : 'ew-resize' }} />
      ) : null}
    </>
  );
}

type Insets = { pos: PanelPos; top: number; left: string; right: string; bottom: number; docked: number };

function panelInsets(state: ChromeState): Insets {
  const {
    config,
    ui: { panel },
  } = state;
  const pos = panel ? effectivePanelPosition(panel, config) : 'right';
  const pad = isChromeFlush(state) || panel?.kind === 'chat' ? 0 : PAD;
  const docked = isSidebarFloating(state) ? 0 : sidebarWidth(config);
  const sidebarAt = config.mode === 'top' ? 'left' : config.side;
  const side = (edge: 'left' | 'right') => (docked && sidebarAt === edge ? 'var(--sbw)' : `${pad}px`);
  return {
    pos,
    top: docked && config.mode === 'top' ? topBarHeight(config) : pad,
    left: side('left'),
    right: side('right'),
    bottom: pad,
    docked,
  };
}
