/** When a floating sidebar is shown: while the pointer is at an edge of the window, or while the main menu is open in it. */
import { host } from '#host';
import { useCallback, useEffect, useRef, useState, type PointerEvent } from 'react';
import { effectiveSide, isSidebarFloating } from '../../shared/chrome-config.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { holdsPanelOpen, leftIntoDragRegion, toCssPoint } from '../ui/drag-region-hover.ts';
import { useSlideFlag } from '../ui/transitions.tsx';

/** The width of the strips at the window's edges, as in the CSS. A page's scroll bar is there too, and most of it must remain usable. */
const EDGE_ZONE = 3;
/** Space around the panel, which is slightly inside the window. */
const MARGIN = 10;
const HIDE_DELAY_MS = 350;
const CURSOR_POLL_MS = 150;
const CURSOR_POLL_MAX_MS = 600;

/** What keeps the sidebar visible: an open menu or popover anchored to it, and a tab being dragged. */
const HOLDS = '.ov-catch:not([data-closed]), .drag-sheet';

export function useReveal() {
  const floating = useStore(isSidebarFloating);
  const topMode = useStore((state) => state.config.mode === 'top');
  /** Whether a menu or popover anchored to one of the sidebar's buttons is open. Shortcuts open these too. */
  const isAnchor = useStore(({ ui }) => ui.quibMenu !== false || !!ui.protection || !!ui.favoritePicker);
  const fullscreen = useStore((state) => state.ui.fullscreen);
  const dispatch = useDispatch();
  const getState = useGetState();
  const [hovered, setHovered] = useState(false);
  const revealed = !floating || hovered || isAnchor;
  const sliding = useSlideFlag(revealed);
  const hideTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** Set while dragging a tab to another window. */
  const dragging = useRef(false);

  const keep = useCallback(() => {
    clearTimeout(hideTimer.current);
    hideTimer.current = undefined;
  }, []);
  const hideSoon = useCallback(() => {
    let wasHeld = false;
    const look = () => {
      const held = dragging.current || document.querySelector(HOLDS) !== null;
      if (held || wasHeld) {
        wasHeld = held; // after a hold, the pointer gets time to report that it is over the sidebar
        hideTimer.current = setTimeout(look, HIDE_DELAY_MS);
        return;
      }
      hideTimer.current = undefined;
      setHovered(false);
    };
    hideTimer.current = setTimeout(look, HIDE_DELAY_MS);
  }, []);
  useEffect(() => keep, [keep]);
  useEffect(() => {
    const drag = ({ type }: Event) => {
      dragging.current = type === 'dragstart';
    };
    addEventListener('dragstart', drag);
    addEventListener('dragend', drag);
    return () => {
      removeEventListener('dragstart', drag);
      removeEventListener('dragend', drag);
    };
  }, []);

  const enter = (event: PointerEvent) => {
    const { clientX: x, clientY: y } = event;
    const atLeft = x <= EDGE_ZONE;
    const atRight = x >= innerWidth - EDGE_ZONE;
    if (!revealed && !atLeft && !atRight && !(topMode && y <= EDGE_ZONE)) return;
    const side = atLeft ? 'left' : atRight ? 'right' : null;
    if (!revealed && side && !topMode && side !== effectiveSide(getState())) dispatch({ ui: { revealSide: side } });
    keep();
    setHovered(true);
  };
  const leave = (event: PointerEvent<HTMLElement>) => {
    keep();
    // Window drag regions send the page no events: the pointer may still be over the sidebar.
    if (floating && leftIntoDragRegion(event.currentTarget.getBoundingClientRect(), event.clientX, event.clientY))
      return;
    hideSoon();
  };

  useEffect(() => {
    keep();
    setHovered(false);
  }, [fullscreen, keep]);

  const isOver = useCallback((x: number, y: number) => {
    const boxes = [...document.querySelectorAll('.sb, .topbar')].map((panel) => panel.getBoundingClientRect());
    return holdsPanelOpen({ boxes, x, y, viewport: { width: innerWidth, height: innerHeight }, margin: MARGIN });
  }, []);
  useEffect(() => {
    if (!floating || !hovered || sliding) return;
    // Under a menu, over a window drag region, and during a drag, the sidebar gets no event when the pointer leaves it.
    const look = ({ clientX, clientY }: globalThis.PointerEvent) => {
      if (!hideTimer.current && !isOver(clientX, clientY)) hideSoon();
    };
    const signs = ['pointerover', 'pointermove', 'pointerup'] as const;
    for (const sign of signs) addEventListener(sign, look, true);
    return () => {
      for (const sign of signs) removeEventListener(sign, look, true);
    };
  }, [floating, hovered, sliding, isOver, hideSoon]);

  useEffect(() => {
    if (!floating || !hovered || sliding) return;
    let stopped = false;
    let delay = CURSOR_POLL_MS;
    let timer = setTimeout(poll, delay);
    async function poll() {
      const point = toCssPoint(await host.desktop?.ask('cursor-point'), innerWidth, innerHeight);
      if (stopped) return;
      if (!point) return; // not every desktop reports where the pointer is
      if (isOver(point.x, point.y)) keep();
      else if (!hideTimer.current) hideSoon();
      delay = Math.min(delay * 1.6, CURSOR_POLL_MAX_MS);
      timer = setTimeout(poll, delay);
    }
    return () => {
      stopped = true;
      clearTimeout(timer);
    };
  }, [floating, hovered, sliding, isOver, keep, hideSoon]);

  return { floating, hidden: floating && !revealed, sliding, enter, leave };
}
