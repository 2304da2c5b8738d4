/*
 * Draws the dock: the apps in their stored order, followed by a tile for adding one. A press on a
 * tile goes through the drag code, which reports a reorder, a tap or a long press, while mouse and
 * keyboard selection arrive from the tile itself. Both ways end in the same select callback.
 * During a drag the rows follow the preview order, and the stored order changes when the drag code
 * reports the new ids.
 */
import { host } from '#host';
import { appMenuItems } from '#menus';
import { LayoutGrid, Plus } from 'lucide-react';
import { useCallback, useRef } from 'react';
import { DOCK_SECTION } from '../../shared/chrome-config.ts';
import { reorderApps, selectApp } from '../state/app-model.ts';
import { gridElRef } from '../state/refs.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { applyPreview } from '../ui/drag.ts';
import { metricsByApp, useMetrics } from '../ui/metrics.ts';
import { usePagePreview } from '../ui/page-preview.tsx';
import { roveFocus } from '../ui/rove.ts';
import { useFilledBefore, useFlip, useListTransition } from '../ui/transitions.tsx';
import { useDragReorder } from '../ui/use-drag-reorder.ts';
import { useDock } from '../ui/use-dock.ts';
import { sectionModeMenuItems, useSections } from '../ui/use-sections.ts';
import './dock.css';
import { DockTile } from './dock-tile.tsx';
import { SectionHead } from './section-head.tsx';

/**
 * The tile for adding an app has no data-drag-id, so this selector leaves it out of dragging and
 * of the move animation.
 */
const TILE = '.dock-tile[data-drag-id]';

export function AppGrid() {
  const apps = useStore((state) => state.apps);
  const activeAppId = useStore((state) => state.activeAppId);
  const metricsOn = useStore((state) => state.config.metrics);
  const dispatch = useDispatch();
  const change = useDock();
  const getState = useGetState();
  const sections = useSections();
  const grid = useRef<HTMLDivElement>(null);
  // Starts at minus infinity so that the first selection passes the 700 ms check below, however
  // early it comes.
  const longPressAt = useRef(Number.NEGATIVE_INFINITY);

  const select = useCallback(
    (appId: string) => {
      if (host.phone)
        host.phone.tell('open-app', { appId }); // also for the active app, since the drawer covers its page
      else change((dock) => selectApp(dock, appId));
    },
    [change],
  );
  const openMenu = useCallback(
    (appId: string, x: number, y: number, touch = false) => {
      // Reads the state at the moment of opening, so the items fit the app as it is then, and the
      // callback need not change with every state update.
      const items = appMenuItems(getState(), appId);
      dispatch({ ui: { contextMenu: { kind: 'app', targetId: appId, x, y, touch, items } } });
    },
    [dispatch, getState],
  );
  const browse = () => dispatch({ ui: { appStore: true } });

  const drag = useDragReorder({
    containerRef: grid,
    itemSelector: TILE,
    // The change works on the dock it is handed, not on the apps of this render, which may be
    // older by the time of the drop.
    onReorder: (ids) => change((dock) => reorderApps(dock, ids)),
    onTap: select,
    onLongPress(id, x, y) {
      longPressAt.current = performance.now();
      openMenu(id, x, y, true);
    },
  });
  // Page previews are enabled just while nothing is dragged, so that none covers the place to
  // drop.
  const preview = usePagePreview(drag.dragId === null);

  // Sorts a copy, because the array belongs to the store and must not be changed in place.
  const sorted = apps.toSorted((a, b) => a.order - b.order);
  // Tiles entering or leaving are animated just outside a drag. While one is dragged, the rows
  // below bypass this list and carry no transition class.
  const moving = useListTransition(sorted, useFilledBefore(apps.length > 0) && drag.dragId === null);
  const rows =
    drag.dragId === null
      ? moving
      : applyPreview(sorted, (app) => app.id, drag.previewIds).map((item) => ({ item, cls: '' as const }));
  // The joined ids act as a key for the order: "a,b,c" becoming "b,a,c" tells the hook that tiles
  // have moved.
  useFlip(grid, TILE, rows.map((row) => row.item.id).join(), drag.dragId !== null);

  const metrics = useMetrics(metricsOn);
  // Metrics come per tab, so each tab is traced to its app to get a load per app. The value stays
  // empty while there are no metrics, and the tiles receive a load in the icons mode alone.
  const loads = metrics && metricsByApp(metrics.views, (tabId) => getState().tabs.find((tab) => tab.id === tabId)?.app);
  const mode = sections.modeOf(DOCK_SECTION);
  const collapsed = sections.isCollapsed(DOCK_SECTION);
  return (
    <section
      className="dock"
      aria-label="Dock"
      ref={(element) => {
        gridElRef.current = element;
      }}
    >
      <SectionHead
        icon={<LayoutGrid size={13} className="dock-glyph" aria-hidden />}
        title="Dock"
        collapsed={collapsed}
        count={apps.length}
        addLabel="Browse"
        onAdd={browse}
        onToggle={() => sections.toggle(DOCK_SECTION)}
        onMenu={(x, y) =>
          dispatch({
            ui: {
              contextMenu: {
                kind: 'section',
                targetId: DOCK_SECTION,
                x,
                y,
                items: sectionModeMenuItems(DOCK_SECTION, mode),
              },
            },
          })
        }
      />
      <div className={`fold ${collapsed ? '' : 'open'}`} inert={collapsed}>
        <div>
          {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons inside */}
          <div ref={grid} className={`dock-grid ${mode}`} onKeyDown={(event) => roveFocus(event, '.hit')}>
            {rows.map(({ item, cls }) => (
              <DockTile
                key={item.id}
                app={item}
                cls={cls}
                selected={item.id === activeAppId}
                dragging={item.id === drag.dragId}
                load={mode === 'icons' ? loads?.get(item.id) : undefined}
                preview={preview}
                onPointerDown={(event) => {
                  // Closes the preview before the drag code sees the press, so it does not linger
                  // over a tile that starts to move.
                  preview.close();
                  drag.onPointerDown(event, item.id);
                }}
                onSelect={() => {
                  // Drops a selection that closely follows a long press, or letting go would open
                  // the app under its fresh menu. With a long press at 5000 ms, a selection at
                  // 5400 is ignored and one at 5800 goes through.
                  if (performance.now() - longPressAt.current > 700) select(item.id);
                }}
                onMenu={(x, y) => openMenu(item.id, x, y)}
              />
            ))}
            {drag.dragId === null ? (
              <div className="dock-tile add">
                <button
                  type="button"
                  className="hit"
                  aria-label="Add a dock app"
                  data-tip="Add a dock app"
                  onClick={browse}
                />
                <span className="tile-icon">
                  <Plus size={16} />
                </span>
                <span className="tile-text" aria-hidden>
                  <span className="cut">Add</span>
                </span>
              </div>
            ) : null}
            {apps.length === 0 ? <p className="dock-empty">Apps you add stay here, one click away.</p> : null}
          </div>
        </div>
      </div>
      {preview.preview}
    </section>
  );
}
