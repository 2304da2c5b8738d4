/*
 * Draws one dock app from its record and from the tabs that belong to it, whose combined state
 * decides whether it looks live, busy or asleep. It changes nothing itself: pointer presses,
 * selection and menu requests go to the callbacks of its parent, and hovering opens the shared
 * page preview.
 */
import { type PointerEvent, useRef } from 'react';
import type { DockApp } from '../../shared/records.ts';
import { useStore } from '../state/store-context.ts';
import { appTile, spareIcon } from '../ui/app-tile.ts';
import { isTouchPointer } from '../ui/drag.ts';
import { type Load, loadText } from '../ui/metrics.ts';
import { prettyUrl } from '../ui/omni.ts';
import type { usePagePreview } from '../ui/page-preview.tsx';
import { StatusPips } from '../ui/status-pips.tsx';
import { TileIcon, TileMarks } from '../ui/tile-icon.tsx';
import { appName } from '../state/names.ts';

type DockTileProps = {
  app: DockApp;
  cls: string;
  selected: boolean;
  dragging: boolean;
  load?: Load;
  preview: ReturnType<typeof usePagePreview>;
  onPointerDown(event: PointerEvent<HTMLElement>): void;
  onSelect(): void;
  onMenu(x: number, y: number): void;
};

export function DockTile({
  app,
  cls,
  selected,
  dragging,
  load,
  preview,
  onPointerDown,
  onSelect,
  onMenu,
}: DockTileProps) {
  const tabs = useStore((state) => state.tabs.filter((tab) => tab.app === app.id));
  const isMenuOpen = useStore(({ ui }) => ui.contextMenu?.targetId === app.id);
  const touch = useRef(false);
  // The first tab lends its name, icon and address where the app has none of its own; it is
  // undefined for an app without tabs.
  const first = tabs[0];
  const home = app.startUrl || first?.url || '';
  const name = appName(app, first);
  // One tab that is awake is enough; an app without tabs is not live.
  const live = tabs.some((tab) => !tab.hibernated);
  const loading = tabs.some((tab) => tab.loading);
  const badge = app.badge ?? 0;
  // Hidden for a sleeping app and when both values are zero. A cpu of 0 with 120 MB is still
  // shown, as "0%" and "120MB".
  const shownLoad = load && live && (load.cpu || load.memMb) ? load : null;
  // Spoken after the name: 3 unread messages and no running tab give "3 unread, not running".
  // False entries are filtered out.
  const state = [badge > 0 && `${badge} unread`, !live && !loading && 'not running'].filter(Boolean);
  const marks = [
    selected && 'selected',
    app.pinned && 'pinned',
    dragging && 'dragging',
    live && 'live',
    loading && 'busy',
    isMenuOpen && 'menu-open',
    cls,
  ];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same for the keyboard
    <div
      className={`dock-tile ${marks.filter(Boolean).join(' ')}`}
      data-drag-id={app.id}
      onPointerDown={(event) => {
        // Remembered here because the mouse down that browsers send after a touch does not tell
        // what caused it.
        touch.current = isTouchPointer(event.pointerType);
        onPointerDown(event);
      }}
      onPointerEnter={(event) => preview.open(event.currentTarget, app.selectedTabId ?? first?.id ?? null, name)}
      onPointerLeave={preview.closeSoon}
      onContextMenu={(event) => {
        event.preventDefault();
        preview.close();
        onMenu(event.clientX, event.clientY);
      }}
    >
      <button
        type="button"
        className="hit"
        aria-label={[name, ...state].join(', ')}
        aria-current={selected ? 'page' : undefined}
        onMouseDown={(event) => {
          // Mouse selection happens on the press, not the release. A touch is skipped, since it
          // may still become a scroll, a drag or a long press.
          if (event.button === 0 && !touch.current) onSelect();
        }}
        onClick={(event) => {
          // Detail 0 means the keyboard or assistive technology; a mouse click was already handled
          // above.
          if (event.detail === 0) onSelect();
        }}
      />
      <TileIcon
        icon={app.icon}
        spare={spareIcon(home, first)}
        tile={appTile(home)}
        className={shownLoad ? 'loaded' : ''}
      >
        <TileMarks badge={badge} asleep={!live && !loading} />
        <StatusPips tabIds={tabs.map((tab) => tab.id)} />
        {shownLoad ? (
          <span className="tile-load" data-tip={loadText(shownLoad)}>
            <span>{shownLoad.cpu.toFixed(0)}%</span>
            <span>{shownLoad.memMb}MB</span>
          </span>
        ) : null}
      </TileIcon>
      <span className="tile-text" aria-hidden>
        <span className="cut" dir="auto">
          {name}
        </span>
        <span className="cut detail">{prettyUrl(first?.url || app.startUrl || '')}</span>
      </span>
    </div>
  );
}
