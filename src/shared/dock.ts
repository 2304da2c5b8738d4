/** The dock: the tabs, apps and groups that all windows of an identity share. Pure rules for both processes. */
import type { ChromeTab, DockApp, DockStructure, SentDock, SentList, TabGroup } from './records.ts';

/** The container for tabs that belong to no app and no group. */
export const UNGROUPED_APP_ID = 'ungrouped';

/** Fields that each window has for itself: whether it has a live page for a tab, and what that page is doing. */
const OWN_TAB_FIELDS: ReadonlySet<string> = new Set([
  'loading',
  'canGoBack',
  'canGoForward',
  'hibernated',
  'crashed',
  'cachedUrl',
  'goingTo',
]);
const OWN_APP_FIELDS: ReadonlySet<string> = new Set(['selectedTabId']);
const NONE: ReadonlySet<string> = new Set();

export function dockStructure(source: Pick<DockStructure, 'tabs' | 'apps'> & { groups?: TabGroup[] }): DockStructure {
  return { tabs: source.tabs, apps: source.apps, groups: source.groups ?? [] };
}

/** Whether both have the same tabs, apps, and groups in the same order and places, whatever their titles and addresses. */
export function sameTopology(a: DockStructure, b: DockStructure): boolean {
  const alike = <T extends { id: string }>(one: T[], other: T[], same = (x: T, y: T) => x.id === y.id) =>
    one === other ||
    (one.length === other.length &&
      one.every((record, position) => record === other[position] || same(record, other[position]!)));
  return (
    alike(a.apps, b.apps) &&
    alike(a.groups, b.groups) &&
    alike(a.tabs, b.tabs, (x, y) => x.id === y.id && x.app === y.app && x.group === y.group)
  );
}

export const ownerOf = (tab: Pick<ChromeTab, 'app' | 'group'>): string => tab.app ?? tab.group ?? UNGROUPED_APP_ID;

/** Tabs of a missing group become ungrouped. */
export function rehomeOrphans(tabs: ChromeTab[], groups: Pick<TabGroup, 'id'>[]): ChromeTab[] {
  const ids = new Set(groups.map(({ id }) => id));
  return tabs.map((tab) => (tab.group && !ids.has(tab.group) ? { ...tab, group: null } : tab));
}

/**
 * Returns `next`, reusing the records of `known` wherever they are equal, and `known` itself if nothing differs. From then on, changes can
 * be detected by comparing identities, and many versions of a large dock share their records.
 */
export function shareRecords(known: DockStructure, next: DockStructure): DockStructure {
  const tabs = shareList(known.tabs, next.tabs, OWN_TAB_FIELDS);
  const apps = shareList(known.apps, next.apps, OWN_APP_FIELDS);
  const groups = shareList(known.groups, next.groups, NONE);
  if (tabs === known.tabs && apps === known.apps && groups === known.groups) return known;
  return tabs === next.tabs && apps === next.apps && groups === next.groups ? next : { tabs, apps, groups };
}

/** The dock for a receiver that has `known`: unchanged records are sent as ids only, so a large dock takes only a few kilobytes. */
export function namingKnown(known: DockStructure | null, dock: DockStructure): SentDock {
  if (!known) return dock;
  const name = <T extends { id: string }>(had: T[], list: T[]): SentList<T> =>
    list.map((record, position) =>
      had[position] === record || byId(had).get(record.id) === record ? record.id : record,
    );
  const { tabs, apps, groups } = shareRecords(known, dock);
  return { tabs: name(known.tabs, tabs), apps: name(known.apps, apps), groups: name(known.groups, groups) };
}

/** Reverses `namingKnown`. Null if `known` lacks something that is referenced. `renamed` maps the ids used to those in `known`. */
export function recallKnown(
  known: DockStructure | null,
  sent: SentDock,
  renamed: Record<string, string> = {},
): DockStructure | null {
  let complete = true;
  const recall = <T extends { id: string }>(had: T[] = [], list: SentList<T>): T[] =>
    list.map((entry, position) => {
      if (typeof entry !== 'string') return entry;
      const id = Object.hasOwn(renamed, entry) ? renamed[entry]! : entry;
      const record = had[position]?.id === id ? had[position] : byId(had).get(id);
      complete &&= record !== undefined;
      return record!;
    });
  const dock = {
    tabs: recall(known?.tabs, sent.tabs),
    apps: recall(known?.apps, sent.apps),
    groups: recall(known?.groups, sent.groups),
  };
  return complete ? dock : null;
}

/** A tab in the form in which it is sent, since a window may send thousands at once: `withoutPages` fills in what is left out. */
export function withoutOwnFields(tab: ChromeTab): ChromeTab {
  const sent = { ...tab };
  for (const field of OWN_TAB_FIELDS) delete sent[field as keyof ChromeTab];
  return sent;
}

/**
 * The tab at the address that its next page starts with. If a page is still loading or couldn't be opened, that is the one the user asked
 * for, which has no name or icon yet.
 */
export function atNextStart(tab: ChromeTab): ChromeTab {
  const { goingTo, url, title, backStack = [] } = tab;
  if (!goingTo || goingTo === url || tab.hibernated) return tab;
  return {
    ...tab,
    url: goingTo,
    title: '',
    favicon: undefined,
    goingTo: undefined,
    backStack: title ? [...backStack, url] : backStack, // a tab without a title has never shown its address
    fwdStack: undefined,
    posted: undefined,
  };
}

/** Removes the state of a window's live pages, which does not apply where the dock goes: to disk and to new windows. */
export function withoutPages(dock: DockStructure): DockStructure {
  const rests = (tab: ChromeTab) =>
    tab.loading === false &&
    tab.canGoBack === false &&
    tab.canGoForward === false &&
    tab.hibernated === false &&
    tab.crashed === false &&
    tab.cachedUrl === undefined &&
    tab.goingTo === undefined;
  if (dock.tabs.every(rests)) return dock;
  const tabs = dock.tabs.map((tab) => {
    if (rests(tab)) return tab;
    const { cachedUrl: _, goingTo: __, ...record } = tab;
    return { ...record, loading: false, canGoBack: false, canGoForward: false, hibernated: false, crashed: false };
  });
  return { ...dock, tabs };
}

/**
 * Applies the changes between `base` and `mine` to `theirs`. Only what was in `base` can be removed. If both sides changed the same field,
 * `mine` wins. All three docks must come from `shareRecords`.
 */
export function mergeDock(base: DockStructure, mine: DockStructure, theirs: DockStructure): DockStructure {
  if (theirs === base) return mine;
  if (mine === base) return theirs;
  const apps = mergeList(base.apps, mine.apps, theirs.apps);
  const groups = mergeList(base.groups, mine.groups, theirs.groups);
  const tabs = mergeList(base.tabs, mine.tabs, theirs.tabs);
  return { tabs: keepReachable(tabs, apps, groups, [mine, theirs]), apps, groups };
}

const DRAWN_ID = /^[tag]\d+(-\w+)*$/;

/**
 * Windows assign ids by counting, so two of them can give the same id to different things. Returns new ids for what `mine` adds to `base`
 * under a taken id. Fixed ids, such as that of the favorites, mean the same thing everywhere.
 */
export function renameClashes(
  base: DockStructure,
  mine: DockStructure,
  taken: (id: string) => boolean,
  newId: (id: string) => string,
): Record<string, string> {
  const renamed: Record<string, string> = {};
  for (const kind of ['tabs', 'apps', 'groups'] as const) {
    if (mine[kind] === base[kind]) continue;
    const known = new Set(base[kind].map(({ id }) => id));
    for (const { id } of mine[kind]) {
      if (!known.has(id) && taken(id) && DRAWN_ID.test(id)) renamed[id] = newId(id);
    }
  }
  return renamed;
}

export function renameDock(dock: DockStructure, renamed: Record<string, string>): DockStructure {
  if (Object.keys(renamed).length === 0) return dock;
  const to = <T extends string | null>(id: T): T =>
    id !== null && Object.hasOwn(renamed, id) ? (renamed[id] as T) : id;
  return {
    tabs: dock.tabs.map((tab) => {
      const [id, app, group] = [to(tab.id), to(tab.app), to(tab.group)];
      return id === tab.id && app === tab.app && group === tab.group ? tab : { ...tab, id, app, group };
    }),
    apps: dock.apps.map((app) => {
      const [id, selectedTabId] = [to(app.id), to(app.selectedTabId)];
      return id === app.id && selectedTabId === app.selectedTabId ? app : { ...app, id, selectedTabId };
    }),
    groups: dock.groups.map((group) => (to(group.id) === group.id ? group : { ...group, id: to(group.id) })),
  };
}

/**
 * The dock as shown by a window that receives it from elsewhere. Live pages belong to the window: if it has one for a tab, the page's
 * address and state stay; all other tabs sleep until the user opens them.
 */
export function showDock(dock: DockStructure, shown: DockStructure): DockStructure {
  const tabs = byId(shown.tabs);
  const apps = byId(shown.apps);
  return {
    tabs: dock.tabs.map((tab) => {
      const own = tabs.get(tab.id);
      if (own && sameRecord(own, tab, OWN_TAB_FIELDS)) return own;
      if (own && !own.hibernated)
        return own.app === tab.app && own.group === tab.group ? own : { ...own, app: tab.app, group: tab.group };
      const cachedUrl = own?.url === tab.url ? own.cachedUrl : tab.url;
      return {
        ...tab,
        loading: false,
        canGoBack: false,
        canGoForward: false,
        crashed: false,
        hibernated: true,
        cachedUrl,
      };
    }),
    apps: dock.apps.map((app) => {
      const own = apps.get(app.id);
      if (own && sameRecord(own, app, OWN_APP_FIELDS)) return own;
      return own?.selectedTabId ? { ...app, selectedTabId: own.selectedTabId } : app;
    }),
    groups: dock.groups,
  };
}

/**
 * The last list with its index, since the same list is often searched several times in a row. Only one is kept because a large index takes
 * a lot of memory.
 */
let lastIndexed: { list: unknown; index: Map<string, unknown> } | null = null;

function byId<T extends { id: string }>(list: T[]): ReadonlyMap<string, T> {
  if (lastIndexed?.list === list) return lastIndexed.index as Map<string, T>;
  const index = new Map<string, T>();
  for (const record of list) index.set(record.id, record);
  if (list.length > 0) lastIndexed = { list, index };
  return index;
}

function shareList<T extends { id: string }>(known: T[], next: T[], own: ReadonlySet<string>): T[] {
  if (known === next) return known;
  let nothingNew = known.length === next.length;
  let nothingShared = true;
  const list = next.map((record, position) => {
    const there = known[position]?.id === record.id ? known[position] : byId(known).get(record.id);
    const shared = there && sameRecord(there, record, own) ? there : record;
    nothingNew &&= shared === known[position];
    nothingShared &&= shared === record;
    return shared;
  });
  return nothingNew ? known : nothingShared ? next : list;
}

function sameRecord<T extends object>(a: T, b: T, own: ReadonlySet<string>): boolean {
  if (a === b) return true;
  for (const key in a) if (!own.has(key) && !sameValue(a[key], b[key])) return false;
  for (const key in b) if (!(key in a) && !own.has(key) && b[key] !== undefined) return false;
  return true;
}

/** Records hold plain values, except for an app's splash colors. */
function sameValue(a: unknown, b: unknown): boolean {
  return a === b || (typeof a === 'object' && typeof b === 'object' && JSON.stringify(a) === JSON.stringify(b));
}

function mergeList<T extends { id: string }>(base: T[], mine: T[], theirs: T[]): T[] {
  if (theirs === base) return mine;
  if (mine === base) return theirs;
  const was = byId(base);
  const own = byId(mine);
  const now = byId(theirs);
  const survivor = (id: string): T | null => {
    const [before, here, there] = [was.get(id), own.get(id), now.get(id)];
    if (here && there) return mergeRecord(before, here, there);
    return before ? null : (here ?? there ?? null); // both knew it and one side lacks it: removed there
  };
  // Uses the order of the side that moved something; items that only the other side has follow their neighbor from there.
  const [first, second, inFirst] = movedSomething(was, base, own, mine) ? [mine, theirs, own] : [theirs, mine, now];
  const following = new Map<string, T[]>();
  let neighbour = '';
  for (const { id } of second) {
    if (inFirst.has(id)) neighbour = id;
    else {
      const record = survivor(id);
      if (record) following.set(neighbour, [...(following.get(neighbour) ?? []), record]);
    }
  }
  const merged = following.get('') ?? [];
  for (const { id } of first) {
    const record = survivor(id);
    if (record) merged.push(record);
    for (const next of following.get(id) ?? []) merged.push(next);
  }
  return merged;
}

function movedSomething<T extends { id: string }>(
  was: ReadonlyMap<string, T>,
  base: T[],
  own: ReadonlyMap<string, T>,
  mine: T[],
): boolean {
  const before = base.filter(({ id }) => own.has(id));
  return mine.filter(({ id }) => was.has(id)).some(({ id }, position) => id !== before[position]?.id);
}

function mergeRecord<T extends object>(before: T | undefined, here: T, there: T): T {
  if (here === there || here === before) return there;
  if (!before) return there; // something with a fixed id that both sides created, such as the favorites
  if (there === before) return here;
  const merged = { ...there };
  for (const key in here) if (!sameValue(here[key], before[key])) merged[key] = here[key];
  for (const key in before) if (!(key in here)) delete merged[key];
  return merged;
}

/** If one side removed an app or group while the other moved a tab there, the tab stays, ungrouped. */
function keepReachable(tabs: ChromeTab[], apps: DockApp[], groups: TabGroup[], sides: DockStructure[]): ChromeTab[] {
  const left = new Set([...apps, ...groups].map(({ id }) => id));
  const gone = new Set(
    sides
      .flatMap((side) => [...side.apps, ...side.groups])
      .map(({ id }) => id)
      .filter((id) => !left.has(id)),
  );
  if (gone.size === 0) return tabs;
  return tabs.map((tab) => {
    const app = tab.app !== null && gone.has(tab.app) ? null : tab.app;
    const group = tab.group !== null && gone.has(tab.group) ? null : tab.group;
    return app === tab.app && group === tab.group ? tab : { ...tab, app, group };
  });
}
