/*
 * Builds the sidebar in its three modes: full, a rail of icons, or a rail under a top bar. The
 * mode and side come from the config in the store, while the reveal hook decides whether the
 * sidebar floats, hides or slides, and both end up as class names. The full sidebar can be
 * resized: a drag previews the width directly and writes it to the config only at the end, and
 * arrow keys write it at once. Around this, hooks carry focus over a change of mode and mark the
 * time of booting, and a key handler turns menu keys into contextmenu events for the elements
 * inside.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  Suspense,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { effectiveSide } from '../../shared/chrome-config.ts';
import type { SidebarMode } from '../../shared/records.ts';
import { changeConfig } from '../state/config-writes.ts';
import { filled } from '../state/first-state.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { coverWindow } from '../ui/drag.ts';
import { focusPage } from '../ui/focus-page.ts';
import { standIn } from '../ui/overlay/focus.ts';
import { useScrollPlace } from '../state/scroll-place.ts';
import { giveSidebar } from '../ui/sidebar-room.ts';
import { later } from '../ui/later.tsx';
import { ChromeTransitionProvider } from '../ui/transitions.tsx';
import '../ui/ui.css';
import { AccountRow } from './account-row.tsx';
import { BillingFooter } from './billing-alert.tsx';
import { ChatSection } from './chat-section.tsx';
import { AppGrid } from './dock-grid.tsx';
import { Rail } from './rail.tsx';
import './sidebar.css';
import { TabList } from './tab-list.tsx';
import { TitleBar } from './title-bar.tsx';
import { ToolRow, UrlButton } from './tool-row.tsx';
import { TopBar } from './top-bar.tsx';
import { useReveal } from './use-reveal.ts';
import { WindowLabel } from './window-label.tsx';

/**
 * The dialog's module is loaded by a dynamic import, so the sidebar doesn't wait for it. Its
 * Suspense is in ImportOffer.
 */
const BrowserDataOnboarding = later(async () => (await import('../dialogs/import-sources.tsx')).BrowserDataOnboarding);

/**
 * The limits in pixels, for dragging, for the arrow keys and for what the handle reports to
 * assistive technology.
 */
const MIN_WIDTH = 220;
const MAX_WIDTH = 560;

export function Sidebar() {
  const mode = useStore((state) => state.config.mode);
  const configured = useStore(effectiveSide);
  // Under a top bar the rail is on the left, whatever side is configured.
  const side = mode === 'top' ? 'left' : configured;
  const { floating, hidden, sliding, enter, leave } = useReveal();
  const booting = useBooting();
  useFocusThroughForms(mode);
  // The strips, the top bar and the sidebar share these handlers, so the reveal hook hears of the
  // pointer from all of them.
  const hover = { onPointerEnter: enter, onPointerLeave: leave };
  const state = [floating && 'floating', hidden && 'hidden', sliding && 'sliding', booting && 'booting']
    .filter(Boolean)
    .join(' ');
  return (
    <ChromeTransitionProvider value={sliding}>
      {floating ? <EdgeStrips top={mode === 'top'} {...hover} /> : null}
      {mode === 'top' ? <TopBar className={state} inert={hidden} {...hover} /> : null}
      <aside
        className={`sb ${side} ${SHAPES[mode]} ${state}`}
        aria-label="Sidebar"
        inert={hidden}
        {...hover}
        onKeyDown={openMenuByKey}
      >
        {mode === 'full' ? <FullSidebar side={side} /> : <Rail topMode={mode === 'top'} />}
      </aside>
    </ChromeTransitionProvider>
  );
}

const SHAPES = { full: '', min: 'rail', top: 'rail topmode' };

const FullSidebar = ({ side }: { side: 'left' | 'right' }) => (
  <>
    <SidebarBody>
      <ImportOffer />
    </SidebarBody>
    <ResizeHandle side={side} />
  </>
);

/** Shown once there is nothing more urgent to render. */
function ImportOffer() {
  const [isIdle, setIdle] = useState(false);
  useEffect(() => {
    const idle = requestIdleCallback(() => setIdle(true));
    // Without this an unmounted component could still be told that the window is idle.
    return () => cancelIdleCallback(idle);
  }, []);
  return isIdle ? (
    <Suspense>
      <BrowserDataOnboarding />
    </Suspense>
  ) : null;
}

/** Everything in the full sidebar, which is also the drawer on phones. `children` go below the lists. */
export function SidebarBody({ children }: { children?: ReactNode }) {
  const lists = useRef<HTMLDivElement>(null);
  useScrollPlace('sb-scroll', lists);
  return (
    <>
      <header className="sb-head">
        <TitleBar />
        <UrlButton />
        <ToolRow />
      </header>
      <div ref={lists} className="sb-scroll scrolls">
        <AppGrid />
        <ChatSection />
        <TabList />
      </div>
      {children}
      <footer className="sb-foot">
        <WindowLabel place="sidebar" />
        <AccountRow />
        <BillingFooter />
      </footer>
    </>
  );
}

/** Opens the focused element's menu at its position, as a right-click would. */
function openMenuByKey(event: KeyboardEvent<HTMLElement>): void {
  // Shift+F10 is the usual substitute on keyboards without a menu key. F10 alone is left to
  // others.
  if (event.key !== 'ContextMenu' && !(event.key === 'F10' && event.shiftKey)) return;
  event.preventDefault();
  const box = (event.target as Element).getBoundingClientRect();
  // The event must bubble, since handlers such as the section head's sit on an ancestor of the
  // focused button. They read the position from it: a box with x 10 and bottom 50 opens the menu
  // at 34, 46.
  event.target.dispatchEvent(
    new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: box.x + 24, clientY: box.bottom - 4 }),
  );
}

type Hover = (event: PointerEvent<HTMLElement>) => void;

/**
 * One strip is always at the left edge; the other is at the top under a top bar and at the right
 * otherwise. They exist only while the sidebar floats.
 */
function EdgeStrips({ top, ...hover }: { top: boolean; onPointerEnter: Hover; onPointerLeave: Hover }) {
  return (
    <>
      <div className="edge left" {...hover} />
      <div className={`edge ${top ? 'top' : 'right'}`} {...hover} />
    </>
  );
}

function ResizeHandle({ side }: { side: 'left' | 'right' }) {
  const dispatch = useDispatch();
  const getState = useGetState();
  const width = useStore((state) => state.config.width);
  const save = (next: number) => changeConfig(dispatch, { width: next });

  const start = (event: PointerEvent) => {
    if (event.button !== 0) return;
    event.preventDefault();
    // Each move is measured from this fixed start and not from the previous move, so a pointer
    // that overshoots a limit and comes back still matches the handle.
    const from = { x: event.clientX, width: getState().config.width };
    // Moving towards the page widens either sidebar. On the right, 40 pixels to the left turn a
    // width of 300 into 300 + -1 * -40 = 340.
    const direction = side === 'left' ? 1 : -1;
    const sheet = coverWindow('ew-resize');
    // Aborting this removes all three window listeners together.
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    // Stays at the starting width if the pointer never moves, so a plain press saves what was
    // there.
    let next = from.width;
    let frame = 0;
    // A frame may still be waiting with the last move. It is cancelled, and the final width is
    // applied here before it is saved, so screen and config agree.
    const finish = () => {
      listening.abort();
      cancelAnimationFrame(frame);
      sheet.remove();
      giveSidebar(next);
      save(next);
    };
    addEventListener(
      'pointermove',
      (move) => {
        next = clampWidth(from.width + direction * (move.clientX - from.x));
        // At most one frame waits at a time. Further moves only update the width that it will use,
        // and 0 means that none is waiting.
        frame ||= requestAnimationFrame(() => {
          frame = 0;
          giveSidebar(next);
        });
      },
      options,
    );
    addEventListener('pointerup', finish, options);
    // A cancelled drag keeps the width reached so far; it doesn't go back to the old one.
    addEventListener('pointercancel', finish, options);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be dragged
    <div
      className="sb-resize"
      role="separator"
      aria-orientation="vertical"
      aria-label="Sidebar width"
      tabIndex={0}
      aria-valuenow={width}
      aria-valuemin={MIN_WIDTH}
      aria-valuemax={MAX_WIDTH}
      onPointerDown={start}
      onKeyDown={(event) => {
        const step = event.key === 'ArrowRight' ? 16 : event.key === 'ArrowLeft' ? -16 : 0;
        if (!step) return;
        event.preventDefault();
        // The arrow moves the handle, so on a right sidebar the right arrow narrows it. On the
        // left, 550 plus 16 is held at 560.
        save(clampWidth(width + (side === 'left' ? step : -step)));
      }}
    />
  );
}

/** Keeps focus in the sidebar when its form changes: the button with the same name gets it, or else the page. */
function useFocusThroughForms(mode: SidebarMode): void {
  const last = useRef(mode);
  const focused = useRef<Element | null>(null);
  // Read during render, because the commit removes the old mode's buttons and focus is lost with
  // them.
  if (last.current !== mode) focused.current = document.activeElement;
  useLayoutEffect(() => {
    // Updated only after the commit, so a render that is repeated before it still sees the change
    // of mode.
    last.current = mode;
    const before = focused.current;
    focused.current = null;
    // An element that survived the change keeps its focus, and if nothing had been focused there
    // is nothing to restore.
    if (!(before instanceof HTMLElement) || before.isConnected) return;
    const now = standIn(before);
    if (now) now.focus();
    else focusPage();
  }, [mode]);
}

/**
 * Whole pixels within the limits: 100 becomes 220, 600 becomes 560, and 300.6 becomes 301.
 */
const clampWidth = (width: number) => Math.round(Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, width)));

/**
 * True while the starting window still learns which sections are collapsed and the like. These changes aren't animated, since rows must not
 * move under a click.
 */
function useBooting(): boolean {
  const [booting, setBooting] = useState(true);
  useEffect(() => {
    // Holds whichever of the two frames is waiting, so that one cancel covers both.
    let frame = 0;
    void filled.then(() => {
      // The first frame comes before the filled state is painted, the second after it. Ending the
      // boot in the first could animate the very changes that should appear at once.
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(() => setBooting(false));
      });
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  return booting;
}
