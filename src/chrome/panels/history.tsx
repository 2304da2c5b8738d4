/*
 * Shows recently closed tabs, closed windows and visited pages, with a search over the visited
 * ones. Closed tabs and visits come from pastPages, to which useHistory subscribes, while
 * ClosedWindows asks the main process for its list and asks again after each change. Deleting
 * works in two ways: ClearRange removes a time span and keeps the removed entries for an undo, and
 * ClearAll, used where the host is a phone, asks first. During a search, both closed lists are
 * hidden.
 */
import { host } from '#host';
import { AppWindow, Search, X } from 'lucide-react';
import { memo, type ReactNode, useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import type { ClosedWindow } from '../../shared/records.ts';
import { ask } from '../host/vantle.ts';
import { browsingHistory, type HistoryEntry } from '../state/browsing-history.ts';
import { pastPages } from '../state/past-pages.ts';
import { useCommand } from '../state/use-command.ts';
import { appTile } from '../ui/app-tile.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { pageName, prettyUrl } from '../ui/omni.ts';
import { TileIcon } from '../ui/tile-icon.tsx';
import { LongList } from '../ui/long-list.tsx';
import './panels.css';

/**
 * The most entries that one search returns, so the count beside the heading never exceeds it
 * either.
 */
const SHOWN = 500;
/** How many closed tabs and windows are listed above the history until the user asks for more. */
const FEW = 5;
/** The height of a row, as in the CSS. */
const ROW = 42;
const HOUR_MS = 3_600_000;
/**
 * How long ClearRange keeps deleted pages for an undo, counted from the latest click on Clear.
 */
const UNDO_MS = 20_000;
/**
 * The keys form the Range type and their order is that of the menu. A new key needs its own case
 * in clearRange, or it would be treated like today.
 */
const RANGES = { hour: 'Last hour', today: 'Today', week: 'Last 7 days', all: 'All time' };
type Range = keyof typeof RANGES;

/** The time span of a choice, both ends included; null for the entire history. */
export function clearRange(range: Range, now = Date.now()): { from: number; to: number } | null {
  if (range === 'all') return null;
  // The hour and the week are counted back from now, so a week is exactly 168 hours and usually
  // starts in the middle of a day. Today starts at local midnight; setHours returns that moment in
  // milliseconds.
  const from =
    range === 'hour' ? now - HOUR_MS : range === 'week' ? now - 7 * 24 * HOUR_MS : new Date(now).setHours(0, 0, 0, 0);
  return { from, to: now };
}

// A formatter would keep the time zone that it was created in, even after a flight.
const TIME = { hour: 'numeric', minute: '2-digit' } as const;
const dayAndTime = (at: number) => new Date(at).toLocaleString(undefined, { month: 'short', day: 'numeric', ...TIME });
/**
 * Shows the time alone for something closed on the current local calendar day, and the date as
 * well for anything older. A tab closed at 23:50 thus gets a date ten minutes later.
 */
const closingTime = (at: number) =>
  new Date(at).toDateString() === new Date().toDateString()
    ? new Date(at).toLocaleTimeString(undefined, TIME)
    : dayAndTime(at);

/** Long enough for a screen reader to take the word. */
const SAID_MS = 1000;

export function History() {
  const run = useCommand();
  const [query, setQuery] = useState('');
  const { history, closed } = useHistory(query);
  // Counts removals within the last second. The count is also the key of the spoken word, so two
  // quick removals create two elements and the second one is announced too.
  const [removals, setRemovals] = useState(0);
  // Must stay the same function between renders, because a new one would make each memoized
  // HistoryRow render again.
  const noteRemoval = useCallback(() => setRemovals((count) => count + 1), []);
  useEffect(() => {
    // The 0 is handed to setRemovals when the timer fires. Each further removal cancels the
    // running timer and starts a new one.
    const timer = setTimeout(setRemovals, SAID_MS, 0); // otherwise, it would be said again after each question over the window
    return () => clearTimeout(timer);
  }, [removals]);
  // A query of spaces alone doesn't count as a search, so the closed lists stay visible.
  const searching = query.trim() !== '';
  return (
    <div className="panel-page" data-id="history-panel">
      <div className="panel-tools">
        <label className="panel-search">
          <Search size={13} aria-hidden />
          <input
            // biome-ignore lint/a11y/noAutofocus: the panel opens to be searched
            autoFocus
            type="search"
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            placeholder="Search history"
            aria-label="Search browsing history"
          />
        </label>
      </div>
      {host.phone ? <ClearAll clear={host.phone.history.clear} /> : <ClearRange />}
      {!searching && closed.length > 0 ? (
        <Section title="Recently closed" onClear={pastPages.forgetClosed}>
          <FirstFew items={closed}>
            {({ id, url, title, closedAt }) => (
              <PageRow
                key={id}
                url={url}
                title={title}
                when={closingTime(closedAt)}
                onOpen={() => run('reopen-closed-tab', id)}
              />
            )}
          </FirstFew>
        </Section>
      ) : null}
      {searching || host.phone ? null : <ClosedWindows />}
      <Section title={searching ? 'Search results' : 'History'} count={history.length}>
        {history.length === 0 ? (
          <p className="panel-empty">{searching ? 'No matching history.' : 'No browsing history yet.'}</p>
        ) : null}
        <LongList items={history} height={ROW}>
          {(entry) => <HistoryRow entry={entry} run={run} onRemoved={noteRemoval} />}
        </LongList>
        {/* The next row takes the place of the removed one, and its button the focus, without a word from a screen reader. */}
        <output className="sr-only">{removals > 0 ? <span key={removals}>Removed</span> : null}</output>
      </Section>
    </div>
  );
}

/** Deletes part of the history immediately, on disk too, and can restore the pages for a moment. */
function ClearRange() {
  const [range, setRange] = useState<Range>('hour');
  // Null means that nothing was cleared lately and hides the lower line. An empty array means that
  // a click found nothing, which the user is told.
  const [cleared, setCleared] = useState<HistoryEntry[] | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (!cleared) return;
    // Each click on Clear sets a new array, so the time starts again for everything collected so
    // far.
    const timer = setTimeout(setCleared, UNDO_MS, null); // the next person at this computer must find nothing to restore
    return () => clearTimeout(timer);
  }, [cleared]);
  const clear = () => {
    const span = clearRange(range);
    // Both calls return the entries they removed, which are the only copy that undo can work with.
    const gone = span ? browsingHistory().removeRange(span.from, span.to) : browsingHistory().clearHistory();
    // If the last hour held 3 pages and a second click for all time removes 40 more, the line
    // reports 43 and one undo brings them all back.
    setCleared([...gone, ...(cleared ?? [])]); // after a second click, the first one can still be undone
  };
  const undo = () => {
    // Puts the entries back first. Once the state is null, there is nothing left to restore.
    browsingHistory().importMany(cleared ?? []);
    setCleared(null);
    button.current?.focus(); // the focused one goes away
  };
  return (
    <>
      <div className="panel-tools panel-clear">
        <span>Delete history</span>
        <span className="spacer" />
        <select
          className="field"
          value={range}
          onChange={(event) => setRange(event.target.value as Range)}
          aria-label="History time range"
        >
          {Object.entries(RANGES).map(([id, label]) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </select>
        <button
          ref={button}
          type="button"
          className="button"
          aria-label="Clear history"
          data-tip="Delete the pages from this time"
          onClick={clear}
        >
          Clear
        </button>
      </div>
      {cleared ? (
        <div className="panel-tools panel-clear" role="status">
          <span>
            {cleared.length === 0
              ? 'There was nothing to delete.'
              : `${cleared.length.toLocaleString()} page${cleared.length === 1 ? '' : 's'} deleted.`}
          </span>
          <span className="spacer" />
          {cleared.length > 0 ? (
            <button type="button" className="button" onClick={undo}>
              Undo
            </button>
          ) : null}
        </div>
      ) : null}
    </>
  );
}

/** Deletes the entire history on a phone. The app that stores it can't restore it, so the first tap only asks. */
function ClearAll({ clear }: { clear(): void }) {
  // The same Clear button serves both taps: the first sets this flag, the second confirms. Cancel
  // exists only in between.
  const [asking, setAsking] = useState(false);
  const answer = (yes: boolean) => {
    // Withdraws the question for either answer, so that the next tap on Clear asks again instead
    // of deleting.
    setAsking(false);
    if (yes) clear();
  };
  return (
    <div className="panel-tools panel-clear">
      <span>{asking ? 'Delete the whole history?' : 'Delete history'}</span>
      <span className="spacer" />
      {asking ? (
        <button type="button" className="button" onClick={() => answer(false)}>
          Cancel
        </button>
      ) : null}
      <button type="button" className="button" onClick={() => (asking ? answer(true) : setAsking(true))}>
        Clear
      </button>
    </div>
  );
}

/**
 * Memoized because a removal or a keystroke in the search field renders History again, and rows
 * with the same props can then be skipped.
 */
const HistoryRow = memo(function HistoryRow({
  entry,
  run,
  onRemoved,
}: {
  entry: HistoryEntry;
  run: ReturnType<typeof useCommand>;
  onRemoved(): void;
}) {
  const { id, url, title, lastVisitedAt } = entry;
  return (
    <PageRow url={url} title={title} when={dayAndTime(lastVisitedAt)} onOpen={() => run('new-tab', url)}>
      <IconButton
        label={`Remove ${pageName({ title, url })} from history`}
        tip="Remove from history"
        onClick={() => {
          // The page is removed by its id, not its address. The callback afterwards only triggers
          // the announcement.
          pastPages.forget(id);
          onRemoved();
        }}
      >
        <X />
      </IconButton>
    </PageRow>
  );
});

/**
 * The row shared by closed tabs and history entries. Extra buttons come as children and sit beside
 * the main button, since HTML doesn't allow a button inside another one.
 */
function PageRow({
  url,
  title,
  when,
  onOpen,
  children,
}: {
  url: string;
  title: string;
  when: string;
  onOpen(): void;
  children?: ReactNode;
}) {
  return (
    <div className="panel-row">
      <button type="button" className="panel-open" data-tip={url} onClick={onOpen}>
        <TileIcon tile={appTile(url)} letterSize={11} className="small" />
        <span className="panel-text">
          <span className="cut" dir="auto">
            {pageName({ title, url })}
          </span>
          <small className="cut" dir="ltr">
            {prettyUrl(url)}
          </small>
        </span>
        <small>{when}</small>
      </button>
      {children}
    </div>
  );
}

/** The closed windows. They belong to the main process, which reports changes to the list. */
function ClosedWindows() {
  const [windows, setWindows] = useState<ClosedWindow[]>([]);
  const [notice, setNotice] = useState('');
  // Stays the same function, so the effect below subscribes once instead of after each render.
  // Without an answer the list becomes empty.
  const load = useCallback(() => void ask('recently-closed-windows-list').then((list) => setWindows(list ?? [])), []);
  useEffect(() => {
    load();
    // Returns the function that ends the subscription, for React to call on unmount. Any data that
    // comes with the event is ignored; load asks for the whole list.
    return vantle.onRecentlyClosedWindows?.(load);
  }, [load]);
  const reopen = async (id: string) => {
    const answer = await ask('reopen-closed-window', { id });
    // A failed attempt also gives 0 here, so the message below has to check ok again to tell it
    // from a complete success.
    const missing = answer?.ok ? answer.missingTabs : 0;
    setNotice(
      missing > 0
        ? `Reopened with ${missing} unavailable tab${missing === 1 ? '' : 's'}.`
        : answer?.ok
          ? 'Window reopened.'
          : 'That window is no longer available.',
    );
    // Runs after a failure too, since a window that is no longer available should not stay in the
    // list.
    load();
  };
  // The notice outlives the list: reopening the only closed window empties it, and the user still
  // has to read how that went.
  if (windows.length === 0)
    return notice ? (
      <p className="panel-empty" role="status">
        {notice}
      </p>
    ) : null;
  return (
    <Section title="Recently closed windows" onClear={() => void ask('clear-closed-windows').then(load)}>
      <FirstFew items={windows}>
        {({ id, tabIds, closedAt }) => (
          <div key={id} className="panel-row">
            <button type="button" className="panel-open" data-tip="Reopen window" onClick={() => void reopen(id)}>
              <span className="panel-glyph">
                <AppWindow size={15} aria-hidden />
              </span>
              <span className="panel-text">
                <span>Browser window</span>
                <small>
                  {tabIds.length} visible tab{tabIds.length === 1 ? '' : 's'}
                </small>
              </span>
              <small>{closingTime(closedAt)}</small>
            </button>
            <IconButton
              label="Remove recently closed window"
              tip="Remove from recently closed windows"
              onClick={() => void ask('remove-closed-window', { id }).then(load)}
            >
              <X />
            </IconButton>
          </div>
        )}
      </FirstFew>
      {notice ? (
        <p className="panel-empty" role="status">
          {notice}
        </p>
      ) : null}
    </Section>
  );
}

/** The newest ones, so that the history below stays visible, and a button for the others. */
function FirstFew<Item>({ items, children }: { items: readonly Item[]; children(item: Item): ReactNode }) {
  // Lasts as long as the component. A search removes it from the page, so afterwards the list is
  // short again.
  const [all, setAll] = useState(false);
  // With 12 items, rest is 7: five are shown and the button offers 7 more. With 3 items, the
  // maximum keeps rest at 0, so all are shown without a button.
  const rest = all ? 0 : Math.max(0, items.length - FEW);
  return (
    <>
      {items.slice(0, items.length - rest).map(children)}
      {rest > 0 ? (
        <button type="button" className="panel-more" onClick={() => setAll(true)}>
          Show {rest} more
        </button>
      ) : null}
    </>
  );
}

/**
 * The count appears whenever it is given, even if it is 0, and the button to clear the list only
 * when there is an onClear.
 */
function Section({
  title,
  count,
  onClear,
  children,
}: {
  title: string;
  count?: number;
  onClear?(): void;
  children: ReactNode;
}) {
  return (
    <section>
      <header className="panel-heading">
        <h2>{title}</h2>
        {count === undefined ? null : <small>{count}</small>}
        {onClear ? (
          <button type="button" onClick={onClear}>
            Clear list
          </button>
        ) : null}
      </header>
      {children}
    </section>
  );
}

function useHistory(query: string) {
  // React compares the results of visited and closed by identity, so both have to return the same
  // array until something changes; a new one for each call would cause endless renders.
  const all = useSyncExternalStore(pastPages.subscribe, pastPages.visited);
  const closed = useSyncExternalStore(pastPages.subscribe, pastPages.closed);
  // The search doesn't use the variable all, but needs it as a dependency: without it, a new or
  // removed visit would not show until the query changed. The closed tabs are not filtered by the
  // query.
  return { history: useMemo(() => pastPages.search(query, SHOWN), [query, all]), closed };
}
