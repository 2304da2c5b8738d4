/*
 * Lists the open tabs with their CPU and memory use and lets the user select, hibernate or wake
 * them. On each render, tabs from the store are joined with the latest metrics by tab id, sorted
 * by `orderTaskRows`, and cut to the rows in sight. Sorting and the filter for sleeping tabs are
 * local state; actions on tabs go through `change` or `run`.
 */
import { useRef, useState } from 'react';
import { paneMarker } from '../../shared/split.ts';
import { hibernateTab, selectTab, wakeTab } from '../state/app-model.ts';
import { useStore } from '../state/store-context.ts';
import { useCommand } from '../state/use-command.ts';
import { useRowsInSight } from '../ui/in-sight.ts';
import { useMetrics } from '../ui/metrics.ts';
import { pageName } from '../ui/omni.ts';
import { useDock } from '../ui/use-dock.ts';
import './panels.css';

/**
 * `cpu` and `memMb` are 0 when there is no measurement, which includes every hibernated tab.
 */
export type TaskRow = { id: string; name: string; cpu: number; memMb: number; hibernated: boolean; shared?: boolean };
/**
 * These are also field names of `TaskRow`, so `orderTaskRows` can read `a[key]`.
 */
type SortKey = 'name' | 'cpu' | 'memMb';
export type TaskSort = { key: SortKey; dir: 'asc' | 'desc' };

/**
 * Compares by base letters, so "a", "A" and "á" rank as equal. It is created once, as building a
 * collator is costly compared with using it.
 */
const names = new Intl.Collator(undefined, { sensitivity: 'base' });
/**
 * Row height in pixels, used to find the rows in sight and to size the spacers. It has to match
 * the height of the drawn rows, or the scroll position and the rows drift apart.
 */
const ROW = 30;
/**
 * The order of the keys is the order of the columns.
 */
const COLUMNS: Record<SortKey, string> = { name: 'Tab', cpu: 'CPU', memMb: 'Memory' };

/** Sleeping tabs come after the others, in the same order. */
export function orderTaskRows(rows: TaskRow[], { key, dir }: TaskSort, showHibernated: boolean): TaskRow[] {
  // Negating the comparison, rather than reversing the result, keeps equal rows in tab order in
  // both directions. For CPU 5 and 9 in descending order, -1 * (5 - 9) = 4 puts 9 first.
  const sign = dir === 'asc' ? 1 : -1;
  const sorted = rows.toSorted((a, b) => sign * (key === 'name' ? names.compare(a.name, b.name) : a[key] - b[key]));
  return [
    ...sorted.filter((row) => !row.hibernated),
    ...(showHibernated ? sorted.filter((row) => row.hibernated) : []),
  ];
}

export function TaskManager() {
  const tabs = useStore((state) => state.tabs);
  const activeTabId = useStore((state) => state.activeTabId);
  const split = useStore((state) => state.split);
  const metrics = useMetrics(true);
  const run = useCommand();
  const change = useDock();
  const [sort, setSort] = useState<TaskSort>({ key: 'cpu', dir: 'desc' });
  const [showHibernated, setShowHibernated] = useState(true);

  // Without metrics the map is empty, and the rows show zeros until some arrive.
  const loads = new Map(metrics?.views.map((view) => [view.tabId, view]));
  const rows = tabs.map((tab): TaskRow => {
    // A hibernated tab gets no load, even if the metrics still list it.
    const load = tab.hibernated ? undefined : loads.get(tab.id);
    return {
      id: tab.id,
      name: pageName(tab),
      cpu: load?.cpu ?? 0,
      memMb: load?.memMb ?? 0,
      hibernated: tab.hibernated,
      shared: load?.shared,
    };
  });
  // Counted before filtering, so the checkbox remains available while sleeping tabs are hidden.
  const asleep = rows.filter((row) => row.hibernated).length;
  const ordered = orderTaskRows(rows, sort, showHibernated);
  const body = useRef<HTMLTableSectionElement>(null);
  // `end` is exclusive. With 200 rows and the range 20 to 50, 30 rows are drawn between spacers of
  // 600 and 4500 pixels, so the table keeps its full height.
  const [first, end] = useRowsInSight(body, ordered.length, ROW);
  // The defaults keep the summary at zeros while there are no totals.
  const { live = 0, cpu = 0, memMb = 0, gpuCpu = 0, gpuMemMb = 0 } = metrics?.totals ?? {};
  // A click on the current column reverses it. Another column starts with the most useful end:
  // names from A, loads from the highest.
  const sortBy = (key: SortKey) =>
    setSort(
      key === sort.key
        ? { key, dir: sort.dir === 'asc' ? 'desc' : 'asc' }
        : { key, dir: key === 'name' ? 'asc' : 'desc' },
    );
  return (
    <div className="tasks">
      <div className="panel-tools">
        <span>{live} live</span>
        <span>{cpu}% CPU</span>
        <span>{memMb} MB</span>
        <span data-tip="GPU process — shared by every tab">
          GPU {gpuCpu.toFixed(1)}% · {gpuMemMb} MB
        </span>
        <span className="spacer" />
        {asleep > 0 ? (
          <label data-tip="Show hibernated tabs in the list">
            <input
              type="checkbox"
              data-id="tm-show-hibernated"
              checked={showHibernated}
              onChange={() => setShowHibernated(!showHibernated)}
            />
            Asleep ({asleep})
          </label>
        ) : null}
        <button
          type="button"
          className="button"
          data-tip="Hibernate every tab except the one(s) on screen"
          onClick={() => run('hibernate-others')}
        >
          Hibernate others
        </button>
      </div>
      <div className="task-list scrolls">
        <table>
          <thead>
            <tr>
              {(Object.keys(COLUMNS) as SortKey[]).map((key) => (
                <Col key={key} label={COLUMNS[key]} id={key} sort={sort} onSort={sortBy} />
              ))}
              <th aria-label="Actions" />
            </tr>
          </thead>
          <tbody ref={body}>
            <tr style={{ height: first * ROW }} />
            {ordered.slice(first, end).map((row) => {
              // Not null for a tab in the split, which is on screen and so cannot be put to sleep
              // here.
              const pane = paneMarker({ split }, row.id);
              return (
                <tr
                  key={row.id}
                  className={`${row.id === activeTabId ? 'active' : ''} ${row.hibernated ? 'asleep-row' : ''}`}
                  onMouseDown={(event) => {
                    // Selects on press, with the main button only. The Sleep/Wake button stops
                    // this event, because otherwise pressing it would select the tab as well.
                    if (event.button === 0) change((dock) => selectTab(dock, row.id));
                  }}
                >
                  <td>
                    <span className="cut" dir="auto">
                      {row.name}
                      {row.hibernated ? ' · asleep' : ''}
                      {row.shared ? ' · shared process' : ''}
                      {pane ? ` · split pane ${pane}` : ''}
                    </span>
                  </td>
                  <td>{row.hibernated ? '—' : `${row.cpu.toFixed(1)}%`}</td>
                  <td>{row.hibernated ? '—' : `${row.memMb} MB`}</td>
                  <td>
                    <button
                      type="button"
                      className="button"
                      disabled={!row.hibernated && (row.id === activeTabId || pane !== null)}
                      onMouseDown={(event) => event.stopPropagation()}
                      onClick={() =>
                        change((dock) => (row.hibernated ? wakeTab(dock, row.id) : hibernateTab(dock, row.id)))
                      }
                    >
                      {row.hibernated ? 'Wake' : 'Sleep'}
                    </button>
                  </td>
                </tr>
              );
            })}
            <tr style={{ height: (ordered.length - end) * ROW }} />
          </tbody>
        </table>
      </div>
    </div>
  );
}

/**
 * A column header whose button reports its own key to `onSort`; the sort state stays in
 * `TaskManager`.
 */
function Col({ label, id, sort, onSort }: { label: string; id: SortKey; sort: TaskSort; onSort(key: SortKey): void }) {
  // One value serves both `aria-sort` and the arrow, so screen readers and the visible sign agree.
  const order = sort.key !== id ? 'none' : sort.dir === 'asc' ? 'ascending' : 'descending';
  return (
    <th aria-sort={order}>
      <button
        type="button"
        data-id={`tm-sort-${id}`}
        data-tip={`Sort by ${label.toLowerCase()}`}
        onClick={() => onSort(id)}
      >
        {label}
        {order === 'none' ? '' : order === 'ascending' ? ' ▲' : ' ▼'}
      </button>
    </th>
  );
}
