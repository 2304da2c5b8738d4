/*
 * Draws one tab as a row in the side list: icon, title, address, pane mark, resource readout and
 * hover buttons. The row reads its tab and flags from the store by id, hands drag, menu and hover
 * events to the actions its parent supplies, and selects or closes through `useDock`. Selection
 * depends on event order: the pointer press first records whether it is a touch, and the mouse
 * press after it reads that. Dragging to another window is a separate path with its own handle,
 * which is kept out of the list's own press handling.
 */
import { host } from '#host';
import { AppWindow, LayoutGrid, X } from 'lucide-react';
import { type DragEvent, memo, type MouseEvent, type PointerEvent, useRef, useState } from 'react';
import type { ChromeTab } from '../../shared/records.ts';
import { paneMarker } from '../../shared/split.ts';
import { TAB_WINDOW_DRAG_TYPE, tabWindowDragPayload } from '../../shared/tab-transfer.ts';
import { closeTab, makeAppFromTab, selectTab } from '../state/app-model.ts';
import { verdicts } from '../state/pwa-verdict-cache.ts';
import { isPutAway } from '../state/saved-tab.ts';
import { shownPage } from '../state/shown-page.ts';
import { useStore, useTab } from '../state/store-context.ts';
import { appTile, badgeText } from '../ui/app-tile.ts';
import { isTouchPointer } from '../ui/drag.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { type Load, loadText } from '../ui/metrics.ts';
import { pageName } from '../ui/omni.ts';
import { AddressText } from '../ui/site-address.tsx';
import { isSecondPress } from '../ui/overlay/focus.ts';
import { StatusPips } from '../ui/status-pips.tsx';
import { TileIcon } from '../ui/tile-icon.tsx';
import { useBusy } from '../ui/use-busy.ts';
import { useDock } from '../ui/use-dock.ts';

/** What the list does for its rows. A stable record, so that a row renders only for its own tab. */
export type TabRowActions = {
  press(event: PointerEvent<HTMLElement>, tabId: string): void;
  /**
   * `x` and `y` are viewport coordinates, taken from the event's `clientX` and `clientY`.
   */
  menu(tabId: string, x: number, y: number): void;
  /**
   * `element` is the row itself, and `title` is the text it shows, with "New tab" already filled
   * in for a page without a name.
   */
  hover(element: HTMLElement, tabId: string, title: string): void;
  unhover(): void;
};

type TabRowProps = {
  tabId: string;
  actions: TabRowActions;
  load?: Load;
  /**
   * True puts the row's button in the Tab order, false gives it a `tabIndex` of -1. The parent
   * makes that choice.
   */
  tabbable: boolean;
  motion?: '' | 'enter' | 'exit';
};

/**
 * An invisible button does the selecting, while the visible text is hidden from screen readers, so
 * anything they should hear has to go into the button's label. The readout shows "z" for a
 * hibernated tab and otherwise the load, unless both figures are 0: a `cpu` of 12.6 with a `memMb`
 * of 340 reads "13% 340MB".
 */
export const TabRow = memo(function TabRow({ tabId, actions, load, tabbable, motion = '' }: TabRowProps) {
  const current = useTab(tabId);
  /** A closed tab keeps its looks while it disappears. */
  const last = useRef(current);
  // Overwritten only while the tab exists. Once the store drops it, the last record stays here for
  // the exit animation.
  if (current) last.current = current;
  const tab = last.current;
  // Selects a boolean and not the active id itself, so a switch of tabs changes this value in just
  // the row that loses the mark and the row that gains it.
  const active = useStore((state) => state.activeTabId === tabId);
  const pane = useStore((state) => paneMarker(state, tabId));
  const isMenuOpen = useStore(({ ui }) => ui.contextMenu?.targetId === tabId);
  const change = useDock();
  const [hovered, setHovered] = useState(false);
  /** Whether this is a touch. A finger selects the tab when it lifts, if it neither dragged nor held. */
  const touch = useRef(false);
  // Reached when the id had no tab from the first render on. It has to stay below the hooks,
  // because React needs them to run in the same order on every render.
  if (!tab) return null;

  const page = shownPage(tab);
  const title = pageName(page) || 'New tab';
  const select = () => change((dock) => selectTab(dock, tabId));
  // Extra words for the button's label. Falsy entries, including a badge of 0, are filtered out
  // there, so "Mail" with 3 unread while loading becomes "Mail, 3 unread, loading". Hibernation
  // takes precedence over loading, as it does in the icon.
  const state = [
    tab.badge && `${tab.badge} unread`,
    tab.hibernated && 'hibernated',
    tab.loading && !tab.hibernated && 'loading',
    pane && (pane === '◗' ? 'left pane' : 'right pane'),
  ];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same for the keyboard
    <div
      className={`side-row tab ${active ? 'active' : ''} ${tab.hibernated ? 'asleep-tab' : ''} ${isMenuOpen ? 'menu-open' : ''} ${motion}`}
      data-drag-id={tabId}
      onPointerDown={(event) => {
        // Set before the mouse events of the same press arrive, because the button's `onMouseDown`
        // relies on it.
        touch.current = isTouchPointer(event.pointerType);
        // A press on the hover buttons must not reach the list as the start of a row press or
        // drag.
        if (!inNoDrag(event.target)) actions.press(event, tabId);
      }}
      onPointerEnter={(event) => {
        setHovered(true);
        actions.hover(event.currentTarget, tabId, title);
      }}
      onPointerLeave={() => {
        setHovered(false);
        actions.unhover();
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        actions.menu(tabId, event.clientX, event.clientY);
      }}
      onAuxClick={(event) => {
        // Button 1 is the middle one.
        if (event.button === 1 && !isSecondPress()) change((dock) => closeTab(dock, tabId));
      }}
    >
      <button
        type="button"
        className="hit"
        tabIndex={tabbable ? 0 : -1}
        aria-current={active ? 'page' : undefined}
        aria-label={[title, ...state].filter(Boolean).join(', ')}
        onMouseDown={(event) => {
          // A mouse selects on the way down, without waiting for the release. Touch is excluded
          // because browsers also send mouse events after a tap.
          if (event.button === 0 && !touch.current) select();
        }}
        onClick={(event) => {
          // A click made with the keyboard or by assistive technology has a `detail` of 0, while a
          // mouse click counts from 1. Without the test, a mouse press would select twice.
          if (event.detail === 0) select();
        }}
      />
      <TabIcon tab={page} />
      <span className="row-text" aria-hidden>
        <span className="cut row-title" dir="auto">
          {title}
        </span>
        <span className="cut row-about" dir="ltr">
          <AddressText url={page.url} />
        </span>
      </span>
      {pane ? (
        <span className="pane-mark" data-tip={pane === '◗' ? 'Left pane' : 'Right pane'} aria-hidden>
          {pane}
        </span>
      ) : null}
      {tab.hibernated ? (
        <span className="readout" data-tip="Hibernated" aria-hidden>
          z
        </span>
      ) : load && (load.cpu || load.memMb) ? (
        <span className="readout" data-tip={loadText(load)}>
          {Math.round(load.cpu)}% {load.memMb}MB
        </span>
      ) : null}
      {(hovered || host.phone) && motion !== 'exit' ? <TabActions tab={tab} /> : null}
    </div>
  );
});

/** The buttons on a row. They are only for the pointer and appear on hover; the keyboard has the same actions in the row's menu. */
function TabActions({ tab }: { tab: ChromeTab }) {
  const transferable = useStore((state) => !state.privateWindow && !state.profile);
  const change = useDock();
  const verdict = verdicts().verdictFor(tab.url);
  // `||` is used so that an empty string in the verdict also falls back to the tab's own value.
  // The scope has no such fallback and may be undefined.
  const makeApp = () =>
    change((dock) =>
      makeAppFromTab(dock, tab.id, {
        title: verdict?.name || tab.title,
        startUrl: verdict?.startUrl || tab.url,
        scope: verdict?.scope,
        icon: verdict?.icon || tab.favicon,
      }),
    );
  // Runs on the press, not on the click. It stops the event from bubbling and cancels the
  // browser's default, which would move the focus to the button.
  const close = (event: MouseEvent) => {
    event.stopPropagation();
    event.preventDefault();
    if (!isSecondPress()) change((dock) => closeTab(dock, tab.id)); // the next tab has slid under the mouse
  };
  return (
    <span className="row-acts tab-acts" data-no-drag="">
      {host.desktop && transferable ? <WindowHandle tabId={tab.id} /> : null}
      {verdict?.pwa && !tab.app ? (
        <IconButton label="Add to dock as an app" tabIndex={-1} onClick={makeApp}>
          <LayoutGrid />
        </IconButton>
      ) : null}
      {isPutAway(tab) ? null : (
        <IconButton label="Close tab" tabIndex={-1} onMouseDown={close}>
          <X />
        </IconButton>
      )}
    </span>
  );
}

/**
 * Overlays a spinner, an unread badge and status pips on the site's icon. A hibernated tab doesn't
 * count as busy even if its record still says loading.
 */
export function TabIcon({ tab }: { tab: ChromeTab }) {
  const busy = useBusy(tab.loading && !tab.hibernated);
  // A missing badge counts as 0 and draws nothing. The tip adds an "s" from 2 upwards.
  const badge = tab.badge ?? 0;
  return (
    <TileIcon icon={tab.favicon} tile={appTile(tab.url)} letterSize={11} className="small">
      {busy ? (
        <span className="loading-pip" role="img" aria-label="Loading">
          <span className="spinner" />
        </span>
      ) : null}
      {badge > 0 ? (
        <span className="badge" aria-hidden data-tip={`${badge} unread notification${badge > 1 ? 's' : ''}`}>
          {badgeText(badge)}
        </span>
      ) : null}
      <StatusPips tabIds={[tab.id]} />
    </TileIcon>
  );
}

/** The handle for dragging a tab to another window. It uses the system's drag and drop, the only one that reaches other windows. */
function WindowHandle({ tabId }: { tabId: string }) {
  const start = (event: DragEvent) => {
    event.stopPropagation();
    const payload = tabWindowDragPayload(tabId);
    // Without a payload, the drag is cancelled before it begins.
    if (!payload) {
      event.preventDefault();
      return;
    }
    // The data has to be set during `dragstart`, since the browser makes it read-only afterwards.
    // A drop target has to look for the same type constant.
    event.dataTransfer.effectAllowed = 'link';
    event.dataTransfer.setData(TAB_WINDOW_DRAG_TYPE, payload);
    host.desktop?.tell('show-tab-in-window', { mode: 'drag-start', tabId });
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu opens the tab in another window too
    <span className="icon-button window-handle" draggable onDragStart={start} data-tip="Drag to show in another window">
      <AppWindow aria-hidden />
    </span>
  );
}

/**
 * `closest` also tests the target itself, so a press directly on the marked element counts. The
 * `instanceof` check is needed because an `EventTarget` need not be an element.
 */
const inNoDrag = (target: EventTarget) => target instanceof Element && target.closest('[data-no-drag]') !== null;
