/**
 * The dock of one identity while the program runs, shared by all its windows. Each window sends its whole tab model; what it
 * changed is the difference to the model it had before, and only that difference is applied. So a window can neither remove
 * what it was never given nor undo what another one did meanwhile. docs/dock.md follows a change along its whole road.
 */
import type { Window } from '../../platform/index.ts';
import {
  mergeDock,
  namingKnown,
  recallKnown,
  renameClashes,
  renameDock,
  sameTopology,
  shareRecords,
  withoutPages,
} from '../../shared/dock.ts';
import type {
  DockPatch,
  DockStructure,
  SentDock,
  SentList,
  SessionPayload,
  SessionReply,
  SessionWrite,
} from '../../shared/records.ts';
import { ulog } from '../base/ulog.ts';
import { reconcileDockStore, updateDockStore } from './dock-reconcile.ts';
import type { DockStore } from './dock-store.ts';

export type DockView = Pick<SessionPayload, 'activeTabId' | 'activeAppId' | 'split'>;

export type DockScopeOptions = {
  dock: DockStructure;
  view: DockView;
  send(webContentsId: number, patch: DockPatch): void;
  /** Called for changes that the next window or the next start should see. */
  save?(): void;
  /** Private windows have none. */
  store?: DockStore;
  /**
   * Runs the function after a delay. Windows learn of new titles and addresses then, since a loading page changes them several times in a
   * row.
   */
  later?(run: () => void): void;
};

/**
 * What main knows about a window: the model it had, as of the last version it received and its last write, and the lists last sent to it.
 */
type Seat = {
  version: number;
  had: DockStructure;
  told: DockStructure | null;
  renamed: Record<string, string>;
  shows?: string | null;
};

const TELL_DELAY_MS = 200;
/** More versions than can ever be in flight to a window. Their unchanged records are the same objects. */
const REMEMBERED_VERSIONS = 256;
/** More closed tabs than any window can still consider open. */
const RETIRED_IDS = 10_000;

export class DockScope {
  readonly store: DockStore | null;
  /** The window that runs the identity's sync. */
  ownerWin: Window | null = null;
  /** True while a window's write is applied to the store, whose listeners must not send it back to the windows. */
  mirroring = false;

  readonly #options: DockScopeOptions;
  readonly #seats = new Map<number, Seat>();
  readonly #versions = new Map<number, DockStructure>();
  /** Ids in use. `#retired` has former ones, with the windows that knew what they referred to. */
  #ids = new Set<string>();
  readonly #retired = new Map<string, Set<number>>();
  #current: DockStructure;
  #view: DockView;
  /** Windows that were not yet sent the latest titles and addresses. */
  readonly #behind = new Set<number>();
  #revision = 1;
  #version = 1;

  constructor(options: DockScopeOptions) {
    this.#options = options;
    this.store = options.store ?? null;
    this.#current = withoutPages(options.dock);
    this.#view = options.view;
    this.#versions.set(1, this.#current);
    this.#noteIds(this.#current);
  }

  get current(): DockStructure {
    return this.#current;
  }

  get view(): DockView {
    return this.#view;
  }

  /** Counts changes to the dock's structure; 0 in private windows. */
  get revision(): number {
    return this.store ? this.#revision : 0;
  }

  /** Counts every change. */
  get version(): number {
    return this.#version;
  }

  /** The window's page starts over from the current dock. */
  join(webContentsId: number): void {
    this.#seats.set(webContentsId, { version: this.#version, had: this.#current, told: this.#current, renamed: {} });
  }

  leave(webContentsId: number): void {
    this.#seats.delete(webContentsId);
  }

  /** The id of a record in the dock. It differs from the window's own id for the record if that one was taken. */
  nameOf(webContentsId: number, id: string): string {
    const renamed = this.#seats.get(webContentsId)?.renamed ?? {};
    return Object.hasOwn(renamed, id) ? renamed[id]! : id;
  }

  /** An id not used since the program started: the first free one of "t-external", "t-external-2", and so on. */
  freeId(name: string): string {
    let id = name;
    for (let count = 2; this.#isTaken(id); count++) id = `${name}-${count}`;
    return id;
  }

  write(webContentsId: number, payload: SessionWrite): SessionReply {
    const sent = readDock(payload);
    const seat = this.#seatFor(webContentsId, payload.dockVersion, sent);
    const model = recallKnown(seat.had, sent, seat.renamed);
    if (!model) return { ok: false, reason: 'unknown-records' }; // the window retries with complete records
    let written = withoutPages(shareRecords(seat.had, renameDock(model, seat.renamed)));
    const renamed = sameTopology(seat.had, written)
      ? {}
      : renameClashes(
          seat.had,
          written,
          (id) => this.#isTaken(id, webContentsId),
          (id) => this.freeId(`${id}-r${this.#version}`),
        );
    Object.assign(seat.renamed, renamed);
    written = renameDock(written, renamed);
    const next = shareRecords(this.#current, mergeDock(seat.had, written, this.#current));
    const upToDate = shareRecords(next, written) === next;
    seat.had = upToDate ? next : written;

    const view = viewOf(payload, seat.renamed);
    const viewChanged = JSON.stringify(view) !== JSON.stringify(this.#view);
    this.#view = view;
    if (next !== this.#current) {
      this.#mirror(next);
      this.#accept(next, webContentsId, upToDate);
    } else if (viewChanged) this.#options.save?.();
    if (view.activeTabId !== seat.shows) this.#select(view.activeTabId);
    seat.shows = view.activeTabId;
    return { ok: true, dockRevision: this.revision, dockVersion: this.#version };
  }

  /** Applies a change that comes from no window, such as an address from another program. */
  change(next: DockStructure): void {
    const dock = shareRecords(this.#current, withoutPages(next));
    if (dock === this.#current) return;
    this.#mirror(dock);
    this.#accept(dock);
  }

  /** Takes over a change in the store itself, such as a tab sent from another device. */
  takeFromStore(next: DockStructure): void {
    const dock = shareRecords(this.#current, withoutPages(next));
    if (dock !== this.#current) this.#accept(dock);
  }

  #mirror(dock: DockStructure): void {
    const { tabs, apps, groups } = this.#current;
    this.#changeStore((store) => {
      if (dock.apps === apps && dock.groups === groups && sameTopology(dock, this.#current))
        updateDockStore(store, dock.tabs, tabs);
      else reconcileDockStore(store, { ...dock, activeTabId: this.#view.activeTabId });
    });
  }

  /** A window switched tabs. Other devices show this tab as the active one. */
  #select(tabId: string | null): void {
    if (tabId && tabId !== this.store?.currentTabId) this.#changeStore((store) => store.selectTab(tabId));
  }

  /** A failing store only affects the next start, so log it; the windows stay in sync. */
  #changeStore(change: (store: DockStore) => void): void {
    if (!this.store) return;
    this.mirroring = true;
    try {
      change(this.store);
    } catch (error) {
      ulog(
        'dock',
        '[dock-mirror] reconcile failed',
        { error: error instanceof Error ? error.message : String(error) },
        'error',
      );
    } finally {
      this.mirroring = false;
    }
  }

  /**
   * Whether this window may not use the id for a new record. A closed tab's id stays taken, since a window may not know yet that the tab is
   * closed. Windows that had the tab may restore it.
   */
  #isTaken(id: string, webContentsId = 0): boolean {
    return this.#ids.has(id) || this.#retired.get(id)?.has(webContentsId) === false;
  }

  #noteIds({ tabs, apps, groups }: DockStructure, writer?: number): void {
    const ids = new Set([...tabs, ...apps, ...groups].map(({ id }) => id));
    const gone = [...this.#ids].filter((id) => !ids.has(id));
    for (const id of gone) this.#retired.set(id, new Set(writer === undefined ? [] : [writer]));
    if (gone.length > 0)
      for (const [webContentsId, { had }] of this.#seats) {
        const known = new Set([...had.tabs, ...had.apps, ...had.groups].map(idOf));
        for (const id of gone) if (known.has(id)) this.#retired.get(id)!.add(webContentsId);
      }
    for (const id of this.#retired.keys()) {
      if (this.#retired.size <= RETIRED_IDS) break;
      this.#retired.delete(id);
    }
    this.#ids = ids;
  }

  #accept(next: DockStructure, writer?: number, writerIsUpToDate = false): void {
    const moved = !sameTopology(next, this.#current);
    this.#current = next;
    this.#versions.set(++this.#version, next);
    this.#versions.delete(this.#version - REMEMBERED_VERSIONS);
    if (moved) {
      this.#revision++;
      this.#noteIds(next, writer);
    }
    this.#options.save?.();

    const waiting = this.#behind.size > 0;
    for (const webContentsId of this.#seats.keys()) {
      if (webContentsId === writer && writerIsUpToDate)
        this.#options.send(webContentsId, { dockRevision: this.revision, dockVersion: this.#version });
      else if (moved || webContentsId === writer) this.#tell(webContentsId);
      else this.#behind.add(webContentsId);
    }
    if (waiting || this.#behind.size === 0) return;
    (this.#options.later ?? afterAWhile)(() => {
      for (const webContentsId of this.#behind) this.#tell(webContentsId);
    });
  }

  #tell(webContentsId: number): void {
    this.#behind.delete(webContentsId);
    const seat = this.#seats.get(webContentsId);
    if (!seat) return;
    const patch: DockPatch = {
      ...namingKnown(seat.told, this.#current),
      dockRevision: this.revision,
      dockVersion: this.#version,
    };
    seat.told = this.#current;
    this.#options.send(
      webContentsId,
      Object.keys(seat.renamed).length > 0 ? { ...patch, renamed: seat.renamed } : patch,
    );
  }

  #seatFor(webContentsId: number, dockVersion = 0, sent: SentDock): Seat {
    const seat = this.#seats.get(webContentsId);
    if (seat?.version === dockVersion) return seat;
    const had = this.#versions.get(dockVersion) ?? commonTo(this.#current, sent);
    const next: Seat = { version: dockVersion, had, told: seat?.told ?? null, renamed: {}, shows: seat?.shows };
    this.#seats.set(webContentsId, next);
    return next;
  }
}

const afterAWhile = (run: () => void): void => void setTimeout(run, TELL_DELAY_MS).unref();

/**
 * The part of the dock that the window itself sent. It replaces an unknown base version: the window can add and change records, but
 * whatever it lacks does not count as removed.
 */
function commonTo(dock: DockStructure, other: SentDock): DockStructure {
  const ids = new Set([...other.tabs, ...other.apps, ...other.groups].map(idOf));
  const known = ({ id }: { id: string }) => ids.has(id);
  return { tabs: dock.tabs.filter(known), apps: dock.apps.filter(known), groups: dock.groups.filter(known) };
}

function readDock({ tabs, apps, groups }: SessionWrite): SentDock {
  return {
    tabs: uniqueRecords(tabs, 'tabs'),
    apps: uniqueRecords(apps, 'apps'),
    groups: uniqueRecords(groups ?? [], 'groups'),
  };
}

const idOf = (entry: { id: string } | string): string => (typeof entry === 'string' ? entry : entry?.id);

function uniqueRecords<T extends { id: string }>(list: SentList<T>, name: string): SentList<T> {
  if (!Array.isArray(list) || list.some((entry) => typeof idOf(entry) !== 'string' || !idOf(entry))) {
    throw new Error(`The window's list of ${name} is damaged.`);
  }
  const seen = new Set<string>();
  const unique = list.filter((entry) => !seen.has(idOf(entry)) && seen.add(idOf(entry)));
  return unique.length === list.length ? list : unique;
}

function viewOf(
  { activeTabId = null, activeAppId = null, split = null }: SessionWrite,
  renamed: Record<string, string>,
): DockView {
  const to = <T extends string | null>(id: T): T =>
    id !== null && Object.hasOwn(renamed, id) ? (renamed[id] as T) : id;
  return {
    activeTabId: to(activeTabId),
    activeAppId: to(activeAppId),
    split: split && { ...split, left: to(split.left), right: to(split.right) },
  };
}
