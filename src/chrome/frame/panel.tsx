import { PanelBottom, PanelRight, X } from 'lucide-react';
import { type CSSProperties, type PointerEvent, type ReactNode, useRef, useState } from 'react';
import {
  effectivePanelPosition,
  isChromeFlush,
  isSidebarFloating,
  sidebarWidth,
  topBarHeight,
} from '../../shared/chrome-config.ts';
import type { PanelPos } from '../../shared/records.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import type { ChromeState } from '../state/types.ts';
import { IconButton } from '../ui/icon-button.tsx';
import './panel.css';

const MIN = 160;
/** Always left for the rest of the window. */
const CHROME_MIN = 140;
const PAD = 8;
const BAR = 6;

/** The one tool that is docked beside or below the pages. The content card keeps its room free. */
export function Panel({ title, children }: { title: string; children: ReactNode }) {
  const panel = useStore((state) => state.ui.panel);
  const frame = useStore(panelInsets);
  const dispatch = useDispatch();
  const box = useRef<HTMLElement>(null);
  const [dragging, setDragging] = useState(false);
  if (!panel) return null;
  const { pos, top, left, right, bottom } = frame;
  const chat = panel.kind === 'chat';
  const turned = pos === 'bottom' ? 'right' : 'bottom';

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
        data-id={`panel-${panel.kind}`}
      >
        {chat ? null : (
          <header>
            <strong className="cut">{title}</strong>
            <IconButton
              label={turned === 'right' ? 'Dock right' : 'Dock bottom'}
              onClick={() => dispatch({ ui: { panel: { ...panel, pos: turned } } })}
            >
              {turned === 'right' ? <PanelRight /> : <PanelBottom />}
            </IconButton>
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
