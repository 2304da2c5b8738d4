import { ChevronDown, ChevronLeft, ChevronRight, Globe, Layers, Plus, X } from 'lucide-react';
import { memo, type PointerEvent, type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { ChromeTab } from '../../shared/records.ts';
import { addTab, closeTab, selectTab } from '../state/app-model.ts';
import { homePage } from '../state/boot-record.ts';
import { changeConfig } from '../state/config-writes.ts';
import { isPutAway } from '../state/saved-tab.ts';
import { shownPage } from '../state/shown-page.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { GroupIcon } from '../ui/group-icon.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { withKeys } from '../ui/keys.ts';
import { pageName } from '../ui/omni.ts';
import { isSecondPress } from '../ui/overlay/focus.ts';
import { Menu, type MenuItem, type MenuRow } from '../ui/overlay/index.ts';
import { isNewlyActive, useScrollPlace } from '../state/scroll-place.ts';
import { useAppIcon } from '../ui/tile-icon.tsx';
import {
  ALL_ROW,
  effectiveTopGroup,
  newTabGroupFor,
  tabToActivateForGroup,
  TOP_GROUP_UNGROUPED,
  topGroupLabel,
  topStripTabs,
} from '../ui/top-tabs.ts';
import { useDock } from '../ui/use-dock.ts';
import { BrandButton, WindowControls } from './title-bar.tsx';
import { ToolRow, UrlButton } from './tool-row.tsx';
import './top-bar.css';

/** The distance from one tab in the strip to the next. */
const TAB = 170;
/** How many tabs are drawn on each side of the visible ones. */
const SPARE = 5;

type TopBarProps = {
  className: string;
  inert: boolean;
  onPointerEnter(event: PointerEvent): void;
  onPointerLeave(event: PointerEvent<HTMLElement>): void;
};

export function TopBar(props: TopBarProps) {
  const group = useStore((state) =>
    effectiveTopGroup(state.config.topGroup, state.groups, state.tabs, state.activeTabId),
  );
  const tabs = useStore((state) => topStripTabs(state.tabs, group));
  const change = useDock();
  const strip = useRef<HTMLDivElement>(null);
  useScrollPlace('strip', strip);
  const overflow = useStripOverflow(strip, tabs.length);
  const first = Math.max(0, Math.floor(overflow.left / TAB) - SPARE);
  const shown = tabs.slice(first, Math.ceil((overflow.left + overflow.width) / TAB) + SPARE);
  useFollowActive(strip, tabs, overflow.over);
  const scroll = (direction: 1 | -1) => {
    const box = strip.current;
    box?.scrollBy({ left: direction * Math.max(120, box.clientWidth - 140), behavior: 'smooth' });
  };
  return (
    <header {...props} className={`topbar ${props.className}`}>
      <div className="topbar-row">
        <WindowControls />
        <BrandButton wordmark side="left" />
        <UrlButton />
        <ToolRow />
      </div>
      <div className="topbar-row">
        <TabGroupPicker group={group} />
        {overflow.over ? (
          <IconButton
            label="Scroll tabs left"
            data-id="tb-scroll-left"
            disabled={overflow.atStart}
            onClick={() => scroll(-1)}
          >
            <ChevronLeft />
          </IconButton>
        ) : null}
        <div ref={strip} className="strip">
          <div className="strip-tabs" style={{ width: tabs.length * TAB, paddingLeft: first * TAB }}>
            {shown.map((tab) => (
              <StripTab key={tab.id} tab={tab} />
            ))}
          </div>
        </div>
        {overflow.over ? (
          <IconButton
            label="Scroll tabs right"
            data-id="tb-scroll-right"
            disabled={overflow.atEnd}
            onClick={() => scroll(1)}
          >
            <ChevronRight />
          </IconButton>
        ) : null}
        <IconButton
          label="New website"
          tip={withKeys('New website', 'new-tab')}
          onClick={() => change((dock) => addTab(dock, homePage(), { group: newTabGroupFor(group) }))}
        >
          <Plus />
        </IconButton>
      </div>
    </header>
  );
}

const StripTab = memo(function StripTab({ tab: given }: { tab: ChromeTab }) {
  const tab = shownPage(given);
  const active = useStore((state) => state.activeTabId === tab.id);
  const icon = useAppIcon(tab.favicon, URL.parse(tab.url)?.origin);
  const change = useDock();
  const title = pageName(tab) || 'New tab';
  const select = () => change((dock) => selectTab(dock, tab.id));
  return (
    <div className={`strip-tab ${active ? 'active' : ''}`} data-tip={title}>
      <button
        type="button"
        className="hit"
        aria-label={title}
        aria-current={active ? 'page' : undefined}
        onPointerDown={(event) => {
          if (event.button === 0) select();
        }}
        onClick={(event) => {
          if (event.detail === 0) select();
        }}
      />
      {icon ? <img src={icon} alt="" draggable={false} /> : <Globe size={12} aria-hidden />}
      <span className="cut" dir="auto" aria-hidden>
        {title}
      </span>
      {isPutAway(tab) ? null : (
        <IconButton
          label={`Close ${title}`}
          tip="Close tab"
          tabIndex={-1}
          onPointerDown={(event) => {
            event.preventDefault();
            if (!isSecondPress()) change((dock) => closeTab(dock, tab.id)); // the next tab has slid under the mouse
          }}
        >
          <X />
        </IconButton>
      )}
    </div>
  );
});

/** `hasArrows`: the arrows take space from the tabs, and appear only once the tabs are known not to fit. */
function useFollowActive(strip: RefObject<HTMLElement | null>, tabs: ChromeTab[], hasArrows: boolean): void {
  const activeTabId = useStore((state) => state.activeTabId);
  const hadArrows = useRef(hasArrows);
  useLayoutEffect(() => {
    const box = strip.current;
    const left = tabs.findIndex(({ id }) => id === activeTabId) * TAB;
    const lostRoom = hasArrows && !hadArrows.current;
    hadArrows.current = hasArrows;
    if (!box || left < 0) return;
    const { scrollLeft, clientWidth } = box;
    const wasInSight = scrollLeft <= left && left < scrollLeft + clientWidth;
    if (isNewlyActive('strip', activeTabId) || (lostRoom && wasInSight))
      box.scrollLeft = Math.min(left, Math.max(scrollLeft, left + TAB - clientWidth));
  }, [strip, tabs, activeTabId, hasArrows]);
}

function TabGroupPicker({ group }: { group: string | null }) {
  const groups = useStore((state) => state.groups);
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const dispatch = useDispatch();
  const getState = useGetState();
  const current = groups.find(({ id }) => id === group);
  const iconOf = (id: string | null, size: number) => {
    const found = groups.find((entry) => entry.id === id);
    if (found) return <GroupIcon icon={found.icon} color={found.color} size={size} />;
    return id === TOP_GROUP_UNGROUPED ? <Globe size={size} aria-hidden /> : <Layers size={size} aria-hidden />;
  };
  const row = (id: string | null): MenuItem => ({
    id: id ?? ALL_ROW,
    label: topGroupLabel(id, groups),
    icon: iconOf(id, 14),
    value: String(topStripTabs(getState().tabs, id).length),
    checked: id === group,
  });
  const pick = ({ id }: MenuRow) => {
    const topGroup = id === ALL_ROW ? null : id;
    changeConfig(dispatch, { topGroup });
    const { tabs, apps, groups: all, activeTabId, activeAppId } = getState();
    const next = tabToActivateForGroup(tabs, topGroup, activeTabId);
    if (next) dispatch(selectTab({ tabs, apps, groups: all, activeTabId, activeAppId }, next));
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className="group-picker"
        data-id="top-group-picker"
        data-tip="Show a tab group"
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {iconOf(current?.id ?? group, 13)}
        <span className="cut" dir="auto">
          {topGroupLabel(group, groups)}
        </span>
        <ChevronDown size={11} aria-hidden />
      </button>
      <Menu
        open={open}
        anchor={{ kind: 'element', ref: button }}
        label="Tab groups"
        data-id="top-group-menu"
        onPick={pick}
        onDismiss={() => setOpen(false)}
        items={
          open
            ? [
                row(null),
                row(TOP_GROUP_UNGROUPED),
                ...groups.toSorted((a, b) => a.order - b.order).map(({ id }) => row(id)),
              ]
            : []
        }
      />
    </>
  );
}

export function useStripOverflow(strip: RefObject<HTMLElement | null>, dependency: unknown) {
  const [state, setState] = useState({ over: false, atStart: true, atEnd: false, left: 0, width: 0 });
  const measure = useCallback(() => {
    const box = strip.current;
    if (!box) return;
    const { scrollLeft: left, clientWidth: width } = box;
    const room = box.scrollWidth - width;
    setState({ over: room > 1, atStart: left <= 1, atEnd: left >= room - 1, left, width });
  }, [strip]);
  useLayoutEffect(() => {
    const box = strip.current;
    if (!box) return;
    measure();
    let width = box.clientWidth;
    const observer = new ResizeObserver(() => {
      // When the strip shrinks, an active tab that was visible stays visible.
      const active = box.querySelector('.active');
      const at = active ? active.getBoundingClientRect().left - box.getBoundingClientRect().left : -1;
      if (at >= 0 && at < width) active?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      width = box.clientWidth;
      measure();
    });
    observer.observe(box);
    box.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      box.removeEventListener('scroll', measure);
    };
  }, [strip, measure, dependency]);
  return { ...state, measure };
}
