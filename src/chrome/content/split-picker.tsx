/** Fills an empty pane with an open tab or a fresh page of an app. */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { comparable } from '../../shared/comparable.ts';
import { fillPane, pickerCandidates, wakeTabs } from '../../shared/split.ts';
import { normalizeOmni, pageName, prettyUrl, typedAddress } from '../../shared/web-address.ts';
import { addTab, appHomeUrl, dockOf, selectTab } from '../state/app-model.ts';
import { homePage } from '../state/boot-record.ts';
import { isPutAway } from '../state/saved-tab.ts';
import { holdKeyboard } from './keyboard/focus.ts';
import { openField } from './keyboard/opened-fields.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import type { DockApp } from '../../shared/records.ts';
import { appTile } from '../ui/app-tile.ts';
import { focusPage } from '../ui/focus-page.ts';
import { LongList } from '../ui/long-list.tsx';
import { elideMiddle } from '../ui/omni.ts';
import { roveFocus } from '../ui/rove.ts';
import { TileIcon } from '../ui/tile-icon.tsx';

const ROW = 30;

export function SplitPicker({ left, width }: { left: string; width: string }) {
  const [query, setQuery] = useState('');
  const box = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const field = box.current!.querySelector('input')!;
    const letGo = holdKeyboard(field);
    const opened = openField('split', field, { change: setQuery, leadsOn: true });
    return () => {
      letGo();
      opened.end();
      if (box.current?.contains(document.activeElement)) focusPage();
    };
  }, []);
  const dispatch = useDispatch();
  const getState = useGetState();
  const candidates = useStore((state) => {
    const { open = [], away = [] } = Object.groupBy(pickerCandidates(state, query), (tab) =>
      isPutAway(tab) ? 'away' : 'open',
    );
    return [...open, ...away]; // bookmarks come last
  });
  const allApps = useStore((state) => state.apps);
  const apps = allApps.filter(({ title, startUrl = '' }) =>
    comparable(`${title} ${startUrl}`).includes(comparable(query.trim())),
  );

  const pickTab = (tabId: string) => {
    const state = getState();
    dispatch({
      ...selectTab({ ...dockOf(state), tabs: wakeTabs(state.tabs, tabId) }, tabId),
      split: fillPane(state, tabId),
    });
  };
  const openFresh = (url: string) => {
    const state = getState();
    const next = addTab(dockOf(state), url);
    dispatch({ ...next, split: fillPane(state, next.activeTabId!) });
  };
  const pickApp = (app: DockApp) => openFresh(appHomeUrl(app) ?? homePage());
  /** Enter opens a complete address as typed; other text chooses the first row. */
  const enter = () => {
    const address = URL.parse(typedAddress(query) ?? '')?.href;
    const [tab, app] = [address ? candidates.find(({ url }) => url === address) : candidates[0], apps[0]];
    if (tab) pickTab(tab.id);
    else if (app && !address) pickApp(app);
    else if (query.trim()) openFresh(normalizeOmni(query, getState().ui.searchQueryUrl ?? ''));
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const field = box.current?.querySelector('input');
    const first = box.current?.querySelector('button');
    if (event.key === 'Escape') {
      event.stopPropagation();
      dispatch({ split: null });
    } else if (event.target !== field) {
      if (event.key === 'ArrowUp' && event.target === first) field?.focus();
      else roveFocus(event, 'button');
    } else if (event.key === 'ArrowDown') {
      event.preventDefault();
      first?.focus();
    } else if (event.key === 'Enter' && !event.nativeEvent.isComposing) {
      event.preventDefault();
      enter();
    }
  };
  return (
    <section
      ref={box}
      className="split-picker"
      style={{ left, width }}
      aria-label="Open in right pane"
      onKeyDown={onKeyDown}
    >
      <input
        className="field"
        placeholder="Open in right pane…"
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      <div className="split-picker-list scrolls">
        <h2>Open tabs</h2>
        <LongList items={candidates} height={ROW}>
          {(tab) => {
            const app = allApps.find(({ id }) => id === tab.app); // an app's page has no title until the app has run
            return (
              <button type="button" onClick={() => pickTab(tab.id)}>
                <TileIcon icon={app?.icon || tab.favicon} tile={appTile(tab.url)} letterSize={10} className="tiny" />
                <span className="cut" dir="auto">
                  {app?.title || pageName(tab)}
                </span>
                <small className="cut">{prettyUrl(tab.url)}</small>
              </button>
            );
          }}
        </LongList>
        {candidates.length > 0 ? null : apps.length === 0 && query.trim() ? (
          <p>Press Enter to open “{elideMiddle(prettyUrl(query))}”</p>
        ) : (
          <p>No other tabs</p>
        )}
        {apps.length > 0 ? <h2>Open an app fresh</h2> : null}
        {apps.map((app) => (
          <button type="button" key={app.id} onClick={() => pickApp(app)}>
            <TileIcon icon={app.icon} tile={appTile(app.startUrl ?? '')} letterSize={10} className="tiny" />
            <span className="cut" dir="auto">
              {app.title || prettyUrl(app.startUrl ?? '')}
            </span>
          </button>
        ))}
      </div>
    </section>
  );
}
