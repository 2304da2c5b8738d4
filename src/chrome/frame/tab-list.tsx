/*
 * Draws the tabs that belong to no app, grouped in sections, with only the visible lines in the
 * document. Tabs, groups and the current drag go through tabSections and tabLines to become
 * positioned lines, which the scrolling, arrow keys and dragging then share. A drag reads the
 * lines from a ref and returns a target, which puts a slot into the next set of lines. Pages that
 * change don't rerender the list, since its tabs are compared only by structure; menus therefore
 * read the current state when they open.
 */
import { sectionMenuItems, tabMenuItems } from '#menus';
import { Layers, Plus } from 'lucide-react';
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import type { ChromeTab } from '../../shared/records.ts';
import { addTab } from '../state/app-model.ts';
import { homePage } from '../state/boot-record.ts';
import { tabById, useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { trackLongPress } from '../ui/drag.ts';
import { GroupIcon } from '../ui/group-icon.tsx';
import { usePagePreview } from '../ui/page-preview.tsx';
import { useFilledBefore, useListTransition } from '../ui/transitions.tsx';
import { useDock } from '../ui/use-dock.ts';
import { useSections } from '../ui/use-sections.ts';
import { openWhileDragging } from './drag-opens.ts';
import { SectionHead } from './section-head.tsx';
import { type Line, linesHeight, SLOT, tabLines, type TabSection, tabSections } from './tab-lines.ts';
import './side-row.css';
import './tab-list.css';
import { TabRow, type TabRowActions } from './tab-row.tsx';
import { useTabDrag } from './use-tab-drag.ts';
import { memoryOf, useArrowKeys, useFollowActive, useLoads, useVisibleLines, useWindowDrop } from './use-tab-list.ts';

/**
 * How long after a menu opened by touch a section ignores toggling.
 */
const TOUCH_MENU_GUARD_MS = 700;

/** Renders when tabs are added, removed, or moved, not when their pages change. */
function sameStructure(a: ChromeTab[], b: ChromeTab[]): boolean {
  return (
    a === b ||
    (a.length === b.length &&
      a.every((tab, index) => {
        // The lengths were found equal first, so there is a tab at this index.
        const other = b[index]!;
        const isSame = tab.id === other.id && tab.group === other.group && tab.app === other.app;
        // A saved address counts only as present or absent; a change from one to another doesn't
        // rerender the list.
        return tab === other || (isSame && !tab.savedUrl === !other.savedUrl);
      }))
  );
}

export function TabList() {
  const all = useStore((state) => state.tabs, sameStructure);
  const groups = useStore((state) => state.groups);
  const activeTabId = useStore((state) => state.activeTabId);
  const activeAppId = useStore((state) => state.activeAppId);
  const metricsOn = useStore((state) => state.config.metrics);
  const sections = useSections();
  const dispatch = useDispatch();
  const getState = useGetState();
  const change = useDock();
  const list = useRef<HTMLDivElement>(null);
  // The lines last committed, for the drag to read at any time without being set up again.
  const drawn = useRef<Line[]>([]);
  // Starts infinitely long ago, so the guard lets toggles through before any touch menu has
  // opened.
  const touchMenuAt = useRef(Number.NEGATIVE_INFINITY);

  // Kept stable because the rows' actions depend on it.
  const openTabMenu = useCallback(
    (tabId: string, x: number, y: number, touch = false) => {
      // Read when the menu opens, because the tabs that this component rendered with may have
      // outdated titles or addresses.
      const state = getState();
      const tab = tabById(state.tabs, tabId);
      // A tab that is already gone gets no menu.
      if (tab)
        dispatch({
          ui: { contextMenu: { kind: 'tab', targetId: tabId, x, y, touch, items: tabMenuItems(state, tab) } },
        });
    },
    [dispatch, getState],
  );
  const openSectionMenu = (section: TabSection, x: number, y: number, touch = false) => {
    if (touch) touchMenuAt.current = performance.now();
    dispatch({
      ui: {
        contextMenu: {
          kind: 'section',
          targetId: section.key,
          x,
          y,
          touch,
          items: sectionMenuItems(getState(), section),
        },
      },
    });
  };

  const { drag, press } = useTabDrag({
    list,
    lines: drawn,
    expand: (key) => sections.setCollapsed(key, false),
    openMenu: openTabMenu,
  });
  // No page preview while a tab is being dragged.
  const preview = usePagePreview(drag === null);
  // One object for all rows, replaced only when one of its functions changes, so that a render of
  // the list doesn't give each row new props.
  const actions = useMemo<TabRowActions>(
    () => ({
      // An open preview is closed before the press or menu takes over.
      press(event, tabId) {
        preview.close();
        press(event, tabId);
      },
      menu(tabId, x, y) {
        preview.close();
        openTabMenu(tabId, x, y);
      },
      hover: preview.open,
      unhover: preview.closeSoon,
    }),
    [press, openTabMenu, preview.close, preview.open, preview.closeSoon],
  );

  // Tabs of dock apps are left out here.
  const tabs = useMemo(() => all.filter((tab) => !tab.app), [all]);
  const rows = useListTransition(tabs, useFilledBefore(all.length > 0) && drag === null, activeAppId);
  // The two section functions read from the config, so the config stands for them in the
  // dependencies. Without it, collapsing a section wouldn't produce new lines.
  const lines = useMemo(
    () => tabLines(tabSections({ rows, groups, collapsed: sections.isCollapsed, mode: sections.modeOf, drag })),
    [rows, groups, drag, sections.config],
  );
  // Runs after each commit and before painting, so a drag measures against what is on screen.
  useLayoutEffect(() => {
    drawn.current = lines;
  });

  const loads = useLoads(metricsOn);
  const scroll = useVisibleLines(list, lines);
  const keys = useArrowKeys(list, lines, scroll);
  // The callback can expand a collapsed section, which has no lines for its tabs.
  useFollowActive(activeTabId, lines, scroll, (key) => sections.setCollapsed(key, false));
  const drop = useWindowDrop();
  useEffect(openWhileDragging, []);

  // Without a group the new tab is ungrouped.
  const add = (section: TabSection) => change((dock) => addTab(dock, homePage(), { group: section.group?.id ?? null }));
  const draw = (line: Line) => {
    const { section } = line;
    if (line.kind === 'head') {
      return (
        <SectionHead
          icon={
            section.group ? (
              <GroupIcon icon={section.group.icon} color={section.group.color} size={13} />
            ) : (
              <Layers size={13} aria-hidden />
            )
          }
          title={section.group ? section.group.title || 'Group' : 'Ungrouped'}
          titleTip={section.group ? 'Double-click to edit' : undefined}
          onTitleDoubleClick={() => {
            // The ungrouped section has nothing to edit, so a double-click there does nothing.
            if (section.group) dispatch({ ui: { groupDialog: { mode: 'edit', groupId: section.group.id } } });
          }}
          collapsed={section.collapsed}
          count={section.members.filter((id) => id !== SLOT && !section.exiting.has(id)).length}
          load={loads ? memoryOf(section, loads) : undefined}
          addLabel="New tab"
          onAdd={() => add(section)}
          onToggle={() => {
            // A long press opens the menu, and lifting the finger can then arrive as a mouse press
            // on the header. With a menu at 1000 ms, a toggle at 1400 is ignored and one at 1800
            // works.
            if (performance.now() - touchMenuAt.current > TOUCH_MENU_GUARD_MS) sections.toggle(section.key);
          }}
          onMenu={(x, y) => openSectionMenu(section, x, y)}
          onPointerDown={({ nativeEvent }) =>
            trackLongPress(nativeEvent, (x, y) => openSectionMenu(section, x, y, true))
          }
        />
      );
    }
    if (line.kind === 'new') {
      return (
        <button
          type="button"
          className="new-tab"
          tabIndex={-1}
          aria-label="New tab in this group"
          onClick={() => add(section)}
        >
          <Plus size={13} aria-hidden />
          New tab
        </button>
      );
    }
    // A row's line has one id and a line of tiles several. The slot has an empty id, so it is told
    // apart before a tab is looked for.
    return line.ids.map((id) =>
      id === SLOT ? (
        <div key="slot" className="tab-slot" />
      ) : (
        <TabRow
          key={id}
          tabId={id}
          actions={actions}
          load={loads?.get(id)}
          motion={line.exiting ? 'exit' : section.entering.has(id) ? 'enter' : ''}
          tabbable={keys.isTabStop(id)}
        />
      ),
    );
  };

  // Lines outside the view aren't in the document, so the list is given its full height
  // explicitly. Each line is then moved to its own top, which lets it glide when that changes.
  return (
    <section
      ref={list}
      className={`tab-list ${drag ? 'dragging' : ''} ${drop.over ? 'drop-over' : ''}`}
      aria-label="Tabs"
      style={{ height: linesHeight(lines) }}
      onKeyDown={keys.onKeyDown}
      {...drop.handlers}
    >
      {scroll.shown.map((line) => (
        <div
          key={line.key}
          data-line={line.key}
          className={`line ${line.kind} ${line.section.mode}`}
          style={{ transform: `translateY(${line.top}px)`, height: line.height }}
        >
          {draw(line)}
        </div>
      ))}
      {drop.over ? <p className="drop-banner">Show shared tab in this window</p> : null}
      {preview.preview}
    </section>
  );
}
