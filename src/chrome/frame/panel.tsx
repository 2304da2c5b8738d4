/*
 * Draws the docked tool panel and lets the user resize, turn and close it. The open panel lives in
 * the store as ui.panel: Panels looks up its content by kind, and Panel places the frame around it
 * with panelInsets and panelSize. Dragging the strip at its inner edge writes a new size to the
 * store, which comes back as the panel's length on the next render. Only whether a drag is going
 * on is kept locally.
 */
import { PanelBottom, PanelRight, X } from 'lucide-react';
import {
  type CSSProperties,
  type FormEvent,
  type PointerEvent,
  type ReactNode,
  Suspense,
  useEffect,
  useRef,
  useState,
} from 'react';
import { effectivePanelPosition, isChromeFlush, isSidebarFloating, topBarHeight } from '../../shared/chrome-config.ts';
import { PAGE_ROOM, PANEL_BESIDE, PANEL_MIN, panelSize } from '../content/card-geometry.ts';
import type { PanelPos, PanelState } from '../../shared/records.ts';
import { type PanelRecord, panelOf } from '../panels/index.tsx';
import { useDispatch, useStore } from '../state/store-context.ts';
import type { ChromeState } from '../state/types.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { IfFails } from '../ui/later.tsx';
import { useKeyboardInside } from '../ui/overlay/focus.ts';
import './panel.css';

const PAD = 8;
const BAR = 6;
const SIDE = 340;

/** The one tool that is docked beside or below the pages. The content card leaves room for it. */
export function Panels() {
  // Selects the kind alone, so that a drag, which changes the size, doesn't give this component a
  // new value.
  const kind = useStore(({ ui }) => ui.panel?.kind);
  const dispatch = useDispatch();
  const panel = panelOf(kind);
  // Tells a kind that has no record from a closed panel, whose kind is undefined.
  const isUnknown = kind !== undefined && !panel;
  useEffect(() => {
    if (isUnknown) dispatch({ ui: { panel: null } }); // a panel from another version of the program
  }, [isUnknown, dispatch]);
  if (!panel) return null;
  const { Content } = panel;
  return (
    <Panel key={kind} panel={panel}>
      <IfFails show={<p className="panel-empty">This could not be loaded. Try opening a new window.</p>}>
        <Suspense>
          <Content />
        </Suspense>
      </IfFails>
    </Panel>
  );
}

function Panel({ panel: { title, places }, children }: { panel: PanelRecord; children: ReactNode }) {
  // The stored state with kind and size, unlike the prop of the same name, which is the fixed
  // record of the tool.
  const panel = useStore((state) => state.ui.panel);
  const frame = useStore(panelInsets);
  const length = useStore(panelSize);
  const dispatch = useDispatch();
  const box = useRef<HTMLElement>(null);
  const [dragging, setDragging] = useState(false);
  const hearKey = useKeyboardInside(box);
  // Stays below the hooks, which React needs to run in the same order on every render.
  if (!panel) return null;
  const { pos, top, left, right, bottom } = frame;
  const chat = panel.kind === 'chat';
  // The first other edge this tool allows. If there is none, the header has no turn button.
  const turned = places.find((place) => place !== pos);

  const resize = (event: PointerEvent) => {
    // The strip also gets moves while the pointer merely passes over it.
    if (!dragging) return;
    const edge = box.current!.getBoundingClientRect();
    // Measured from the edge that stays in place: with the panel's bottom at 800 and the pointer
    // at 500, the height is 300.
    const size =
      pos === 'bottom'
        ? edge.bottom - event.clientY
        : pos === 'left'
          ? event.clientX - edge.left
          : edge.right - event.clientX;
    const sidebar = frame.docked ? document.querySelector<HTMLElement>('.sb')!.offsetWidth : 0;
    // What page and panel share. A docked sidebar takes its width from it, but a panel at the
    // bottom shares the full height.
    const room = pos === 'bottom' ? innerHeight : innerWidth - sidebar;
    // The minimum is applied last, so in a very small window it wins over the room kept beside the
    // panel.
    const chosen = Math.round(Math.max(PANEL_MIN, Math.min(size, room - PANEL_BESIDE)));
    // Large means both more than half of the room and less than PAGE_ROOM left for the page.
    const isLarge = chosen > Math.max(room - PAGE_ROOM, room / 2);
    dispatch({ ui: { panel: { ...panel, size: chosen, isLarge } } });
  };
  // A panel at the side is stretched between top and bottom and gets a width; one at the bottom is
  // stretched between left and right and gets a height.
  const place: CSSProperties =
    pos === 'bottom'
      ? { left, right, bottom, height: length }
      : { top: `calc(var(--fs-top) + ${top}px)`, bottom, [pos]: pos === 'left' ? left : right, width: length };
  // Starts where the panel ends: the panel's inset plus its length, so it follows each new size.
  const bar: CSSProperties =
    pos === 'bottom'
      ? { left, right, bottom: `calc(${bottom} + ${length})`, height: BAR }
      : {
          top: `calc(var(--fs-top) + ${top}px)`,
          bottom,
          [pos]: `calc(${pos === 'left' ? left : right} + ${length})`,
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
              <IconButton label={`Dock ${turned}`} onClick={() => dispatch({ ui: { panel: turn(panel, turned) } })}>
                {turned === 'bottom' ? <PanelBottom /> : <PanelRight />}
              </IconButton>
            ) : null}
            <IconButton label="Close" onClick={() => dispatch({ ui: { panel: null } })}>
              <X />
            </IconButton>
          </header>
        )}
        <div className="panel-body scrolls" onInput={showFirstFound}>
          {children}
        </div>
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
          // Keeps the moves and the release coming to the strip when the pointer leaves its few
          // pixels.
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

/** Scrolls all lists to the top, so that a search shows its results from the beginning. */
function showFirstFound({ target, currentTarget }: FormEvent<HTMLElement>): void {
  // Input events bubble up from every field in the panel, and typing in other fields must not move
  // the lists.
  if (!(target as Element).closest('.panel-search')) return;
  for (const list of [currentTarget, ...currentTarget.querySelectorAll('.scrolls')]) list.scrollTop = 0;
}

/** Moves the panel to another edge. A panel that was low below the page would be too narrow to read beside it, so it is widened. */
const turn = ({ kind, size }: PanelState, pos: PanelPos): PanelState => ({
  kind,
  pos,
  size: pos === 'bottom' ? size : Math.max(size, SIDE),
});

/**
 * The sides and the bottom are CSS lengths, since they can hold variables. The top is a plain
 * number of pixels, to which Panel adds the unit.
 */
type Insets = { pos: PanelPos; top: number; left: string; right: string; bottom: string; docked: boolean };

function panelInsets(state: ChromeState): Insets {
  const {
    config,
    ui: { panel },
  } = state;
  // The settings can override the stored edge. Without a panel the value only fills the field, as
  // Panel then draws nothing.
  const pos = panel ? effectivePanelPosition(panel, config) : 'right';
  // Chat touches the edges in any layout, and other panels do so when the whole frame is flush.
  const pad = isChromeFlush(state) || panel?.kind === 'chat' ? 0 : PAD;
  const docked = !isSidebarFloating(state);
  const sidebarAt = config.mode === 'top' ? 'left' : config.side;
  // A docked sidebar replaces the gap on its own edge: with it on the left, left is var(--sbw) and
  // right is 8px. The unit stays even for 0, because calc() can't add a bare number to a length.
  const side = (edge: 'left' | 'right') => (docked && sidebarAt === edge ? 'var(--sbw)' : `${pad}px`);
  return {
    pos,
    top: docked && config.mode === 'top' ? topBarHeight(config) : pad,
    left: side('left'),
    right: side('right'),
    bottom: `calc(${pad}px + var(--billing-bar-h, 0px))`,
    docked,
  };
}
