/**
 * The chrome page's half of the shared dock. The window writes its tab model whenever the shared part changes, and
 * takes the dock over from main only while nothing of its own is under way: main merges each write with what the other
 * windows did and sends the result. So a tab that was just opened or closed never flickers, and no change gets lost.
 */
import {
  atNextStart,
  dockStructure,
  namingKnown,
  recallKnown,
  renameDock,
  sameTopology,
  shareRecords,
  showDock,
  withoutOwnFields,
} from './dock.ts';
import type { ChromeTab, DockPatch, DockStructure, SessionPayload, SessionReply, SessionWrite } from './records.ts';

export type DockModel = Omit<SessionPayload, 'dockRevision' | 'dockVersion'>;

export type DockClientOptions = {
  /** The window's latest model, including changes that are not drawn yet. */
  model(): DockModel;
  /** Sends "set-session" and resolves with its answer. */
  send(payload: SessionWrite): Promise<SessionReply | null>;
  /** Puts lists from main into the store; includes `activeTabId` and the like only if they had to change. */
  apply(patch: Partial<DockModel>): void;
  /** Runs something later and returns a function that cancels it. */
  after?(ms: number, run: () => void): () => void;
};

const RETRY_MS = 1000;
/**
 * How long a new title or address waits after a write. When a page loads, its tab's address is written at once, since the next start needs
 * it; title and icon follow together. A page that keeps changing its title stays below main's limit of 300 writes per minute.
 */
const PAUSE_MS = 250;

export class DockClient {
  readonly #options: DockClientOptions;
  #revision = 0;
  #version = 0;
  /** The version that contains this window's last write. Older lists lack it. */
  #written = 0;
  /** The lists that main has or is about to get; null before the window's first state and after a failed write. */
  #published: DockStructure | null = null;
  /** The last lists that main sent, which its next ones build on. */
  #given: DockStructure | null = null;
  #started = false;
  #underWay = 0;
  /** Tabs whose page here differs from the one that a window navigated to last: the address here, and main's record. */
  readonly #elsewhere = new Map<string, { url: string; tab: ChromeTab }>();
  readonly #renamed: Record<string, string> = {};
  /** Lists that arrived during a write. */
  #held: (Omit<DockPatch, keyof DockStructure> & DockStructure) | null = null;
  /** Set during the pause after a write, and until a retry. */
  #callOff: (() => void) | null = null;
  #failed = false;

  constructor(options: DockClientOptions) {
    this.#options = options;
  }

  /** Whether main has stored every change. */
  get settled(): boolean {
    return this.#underWay === 0 && !this.#changed();
  }

  /** Takes the full state that answers "ready": call this once the store has applied it. */
  start({ dockRevision, dockVersion }: { dockRevision: number; dockVersion: number }): void {
    this.#revision = dockRevision;
    this.#version = dockVersion;
    this.#given = this.#published = dockStructure(this.#options.model());
    this.#started = true;
    this.#held = null;
  }

  /**
   * Call this after each change of the store. Writes if the shared part differs, without a pause if tabs, apps, or groups were added,
   * removed, or moved.
   */
  storeChanged(): void {
    if (this.#failed || !this.#changed()) return;
    if (!this.#callOff || !this.#published || !sameTopology(this.#published, this.#dock())) void this.write();
  }

  /** Also writes the model if only the active tab, active app, or split changed. Resolves when main has answered. */
  async write(): Promise<void> {
    const model = this.#options.model();
    if (!this.#started || model.tabs.length === 0) return;
    this.#pause(PAUSE_MS);
    this.#failed = false;
    const dock = this.#dock();
    const { tabs, apps, groups } = namingKnown(this.#published, dock);
    this.#published = dock;
    this.#underWay++;
    const { activeTabId, activeAppId, split } = model;
    await this.#options
      .send({
        tabs: tabs.map((tab) => (typeof tab === 'string' ? tab : withoutOwnFields(this.#withSharedPage(tab)))),
        apps,
        groups,
        activeTabId,
        activeAppId,
        split,
        dockRevision: this.#revision,
        dockVersion: this.#version,
      })
      .then(
        (answer) => this.#answered(answer),
        () => this.#answered(null),
      );
  }

  /** Takes the dock's part of a partial "vantle:state" patch. */
  receive(patch: DockPatch): void {
    this.#revision = patch.dockRevision;
    const { tabs, apps, groups } = patch;
    if (!this.#started || !tabs || !apps || !groups) return;
    const dock = recallKnown(this.#given, { tabs, apps, groups });
    if (!dock) throw new Error('The dock from the main process refers to records that this window never received.');
    this.#given = dock;
    if (patch.dockVersion <= this.#version || patch.dockVersion < this.#written) return;
    if (this.#held && this.#held.dockVersion > patch.dockVersion) return;
    this.#held = { ...patch, ...dock, renamed: { ...this.#held?.renamed, ...patch.renamed } };
    this.storeChanged();
    this.#takeOver();
  }

  dispose(): void {
    this.#callOff?.();
    this.#started = false;
  }

  #pause(ms: number): void {
    this.#callOff?.();
    this.#callOff = (this.#options.after ?? after)(ms, () => {
      this.#callOff = null;
      this.#failed = false;
      this.storeChanged();
    });
  }

  #answered(reply: SessionReply | null): void {
    this.#underWay--;
    if (reply?.ok) {
      // If others changed something meanwhile, main sends the lists of this version too.
      this.#written = reply.dockVersion;
      if (this.#held && this.#held.dockVersion < this.#written) this.#held = null;
    } else if (this.#started) {
      this.#published = null;
      this.#failed = true;
      this.#pause(RETRY_MS);
    }
    this.#takeOver();
  }

  #takeOver(): void {
    const patch = this.#held;
    if (!patch || !this.settled) return;
    this.#held = null;
    this.#version = patch.dockVersion;
    // Main repeats new ids until it knows that they arrived, and by then the old id may refer to something else.
    const renamed = Object.fromEntries(
      Object.entries(patch.renamed ?? {}).filter(([id, next]) => this.#renamed[id] !== next),
    );
    Object.assign(this.#renamed, renamed);
    const model = this.#options.model();
    const lists = showDock(patch, renameDock(dockStructure(model), renamed));
    this.#published = toStore(lists);
    this.#elsewhere.clear();
    this.#published.tabs.forEach(({ id, url }, position) => {
      const tab = patch.tabs[position]!;
      if (tab.url !== url) this.#elsewhere.set(id, { url, tab });
    });
    this.#options.apply({ ...lists, ...renameShown(model, renamed) });
  }

  /** Two windows can show one tab. Its address is determined by the last navigation, not by the last window that wrote. */
  #withSharedPage(tab: ChromeTab): ChromeTab {
    const other = this.#elsewhere.get(tab.id);
    if (!other) return tab;
    if (other.url === tab.url) {
      const { url, title, favicon, backStack, fwdStack, posted } = other.tab;
      return { ...tab, url, title, favicon, backStack, fwdStack, posted };
    }
    this.#elsewhere.delete(tab.id);
    return tab;
  }

  #changed(): boolean {
    if (!this.#started) return false;
    if (!this.#published) return true;
    const { tabs, apps, groups } = this.#published;
    const dock = this.#dock();
    if (dock.tabs === tabs && dock.apps === apps && dock.groups === groups) return false;
    return shareRecords(this.#published, dock) !== this.#published;
  }

  #dock(): DockStructure {
    return toStore(dockStructure(this.#options.model()));
  }
}

const stored = new WeakMap<ChromeTab[], ChromeTab[]>();

/** The window's dock as other windows and the next start need it: an address that can't be opened now must not be lost. */
function toStore({ tabs, apps, groups }: DockStructure): DockStructure {
  let list = stored.get(tabs);
  if (!list) {
    list = tabs.some((tab) => atNextStart(tab) !== tab) ? tabs.map(atNextStart) : tabs;
    stored.set(tabs, list);
  }
  return { tabs: list, apps, groups };
}

function after(ms: number, run: () => void): () => void {
  const timer = setTimeout(run, ms);
  return () => clearTimeout(timer);
}

/** Updates references to things that got a new id in what the window shows. */
function renameShown(
  { activeTabId, activeAppId, split }: DockModel,
  renamed: Record<string, string>,
): Partial<DockModel> {
  const to = <T extends string | null>(id: T): T =>
    id !== null && Object.hasOwn(renamed, id) ? (renamed[id] as T) : id;
  return {
    ...(to(activeTabId) !== activeTabId && { activeTabId: to(activeTabId) }),
    ...(to(activeAppId) !== activeAppId && { activeAppId: to(activeAppId) }),
    ...(split &&
      (to(split.left) !== split.left || to(split.right) !== split.right) && {
        split: { ...split, left: to(split.left), right: to(split.right) },
      }),
  };
}
