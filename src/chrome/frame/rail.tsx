/*
 * Draws the sidebar as a narrow column: tools first, then a tile for each dock app in its set
 * order, then the window label and the billing pill. The app list comes from the store, and each
 * tile works out its own state (selected, loading, asleep, unread) from the tabs that belong to
 * its app. A choice made in a tile goes back to the store through the dock's change function, and
 * the new state then comes down as the selected tile. Under a top bar the window controls, brand
 * button and feedback button are left out.
 */
import { MessageSquare, Plus, Search } from 'lucide-react';
import { useRef } from 'react';
import type { DockApp } from '../../shared/records.ts';
import { openAddress } from '../content/keyboard/opened-fields.ts';
import { appTabId, selectApp } from '../state/app-model.ts';
import { tabById, useDispatch, useStore } from '../state/store-context.ts';
import { appTile, spareIcon } from '../ui/app-tile.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { withKeys } from '../ui/keys.ts';
import { roveFocus } from '../ui/rove.ts';
import { useScrollPlace } from '../state/scroll-place.ts';
import { TileIcon, TileMarks } from '../ui/tile-icon.tsx';
import { useDock } from '../ui/use-dock.ts';
import { appName } from '../state/names.ts';
import { useCommand } from '../state/use-command.ts';
import { BillingRailPill } from './billing-alert.tsx';
import { ChatRailButton } from './chat-rail-button.tsx';
import './rail.css';
import { BrandButton, WindowControls } from './title-bar.tsx';
import { WindowLabel } from './window-label.tsx';

/** The sidebar as a column of icons. Under a top bar, it omits what is shown there. */
export function Rail({ topMode = false }: { topMode?: boolean }) {
  // Not in display order. The sort further down works on a copy, because this array belongs to the
  // store and must not be changed in place.
  const apps = useStore((state) => state.apps);
  const side = useStore((state) => state.config.side);
  const dispatch = useDispatch();
  const run = useCommand();
  const tiles = useRef<HTMLDivElement>(null);
  useScrollPlace('rail-apps', tiles);
  return (
    <>
      {topMode ? null : (
        <header className="rail-head">
          <WindowControls vertical />
          <BrandButton side={side} />
        </header>
      )}
      <div className="rail-tools">
        <IconButton label="Search" tip={withKeys('Search', 'command-palette')} onClick={() => openAddress(dispatch)}>
          <Search />
        </IconButton>
        {topMode ? null : (
          <IconButton
            label="Send feedback"
            tip={withKeys('Send feedback', 'open-feedback')}
            onClick={() => run('open-feedback')}
          >
            <MessageSquare />
          </IconButton>
        )}
        <ChatRailButton />
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons inside */}
      <div ref={tiles} className="rail-apps" onKeyDown={(event) => roveFocus(event, '.hit')}>
        {apps
          .toSorted((a, b) => a.order - b.order)
          .map((app) => (
            <RailTile key={app.id} app={app} />
          ))}
        <div className="rail-tile add">
          <button
            type="button"
            className="hit"
            aria-label="Add a dock app"
            data-tip="Add a dock app"
            onClick={() => dispatch({ ui: { appStore: true } })}
          />
          <span className="tile-icon">
            <Plus size={18} />
          </span>
        </div>
      </div>
      <WindowLabel place="sidebar" />
      <BillingRailPill />
    </>
  );
}

/**
 * Each selector narrows the store to one small answer for this app instead of handing the whole
 * tab array to the tile.
 */
function RailTile({ app }: { app: DockApp }) {
  const selected = useStore((state) => state.activeAppId === app.id);
  const tab = useStore((state) => tabById(state.tabs, appTabId(state, app)));
  // One awake tab is enough. An app without tabs gives false, so it counts as not running just
  // like one whose tabs all hibernate.
  const live = useStore((state) => state.tabs.some((other) => other.app === app.id && !other.hibernated));
  const loading = useStore((state) => state.tabs.some((other) => other.app === app.id && other.loading));
  const change = useDock();
  // With || an empty start address also falls through to the tab's current one, and without a tab
  // the result is an empty string.
  const home = app.startUrl || tab?.url || '';
  const name = appName(app, tab ?? undefined);
  const badge = app.badge ?? 0;
  const select = () => change((dock) => selectApp(dock, app.id));
  // Conditions that don't hold leave false here, which the label filters out. A badge of 3 on a
  // sleeping app named Mail reads "Mail, 3 unread, not running".
  const state = [badge > 0 && `${badge} unread`, !live && !loading && 'not running'];
  return (
    <div className={`rail-tile ${selected ? 'selected' : ''} ${loading ? 'busy' : ''}`}>
      <button
        type="button"
        className="hit"
        aria-label={[name, ...state].filter(Boolean).join(', ')}
        data-tip={name}
        aria-current={selected ? 'page' : undefined}
        onPointerDown={(event) => {
          // Selection happens on the press, without waiting for the release. Other mouse buttons
          // must not select.
          if (event.button === 0) select();
        }}
        onClick={(event) => {
          // A click from the keyboard has a detail of 0. Pointer clicks count from 1 and were
          // already handled on the press, so nothing is selected twice.
          if (event.detail === 0) select();
        }}
      />
      <TileIcon icon={app.icon} spare={spareIcon(home, tab)} tile={appTile(home)} letterSize={16}>
        <TileMarks badge={badge} asleep={!live && !loading} />
      </TileIcon>
    </div>
  );
}
