/**
 * The durable dock of one identity: its containers (web apps, groups and the one for loose tabs), its tabs and the current
 * tab. Every change gives its record another `rev`, by which device sync knows it, and is on disk half a second later. A dock never becomes empty.
 */
import { randomUUID } from 'node:crypto';
import type { DefaultApp } from '../../shared/settings.ts';
import { createFileWriter, type FileWriter, isDamaged, markDamaged, readJson } from '../base/files.ts';
import {
  type DockAppRecord,
  type DockLoadRecovery,
  type DockTabRecord,
  noRecovery,
  type PersistedDock,
  SEED_VERSION,
  sanitizePersistedDock,
} from './dock-file.ts';
import { spreadOrders } from './orders.ts';

export const FAVORITES_GROUP_ID = 'g-favorites';
const SAVE_DELAY_MS = 500;

type Contents = { apps: readonly DockAppRecord[]; tabs: readonly DockTabRecord[]; currentTabId: string };
export type DockStoreOptions = { file: string; defaultApps: DefaultApp[]; now?: () => number };
type AppContent = Partial<Omit<DockAppRecord, 'appId' | 'type' | 'order' | 'pinned' | 'selectedTabId' | 'rev'>>;
type NewApp = Pick<DockAppRecord, 'appId' | 'type'> & AppContent & Partial<Pick<DockAppRecord, 'order' | 'pinned'>>;
type Navigation = Partial<
  Pick<DockTabRecord, 'url' | 'title' | 'favicon' | 'backStack' | 'fwdStack' | 'posted' | 'savedUrl' | 'savedTitle'>
>;
type NewTab = Pick<DockTabRecord, 'appId'> &
  Partial<Pick<DockTabRecord, 'tabId' | 'customUrl'>> &
  Navigation & { background?: boolean };

export class DockStore {
  readonly #file: string;
  readonly #writer: FileWriter;
  readonly #defaultApps: DefaultApp[];
  readonly #now: () => number;
  readonly #listeners = new Set<() => void>();
  readonly #apps = new Map<string, DockAppRecord>();
  readonly #tabs = new Map<string, DockTabRecord>();
  #currentTabId = '';
  /** The highest order of all tabs, or null if it must be computed. Cached, since thousands of tabs can arrive at once. */
  #lastOrder: number | null = null;
  #revisions = 0;
  #isNew = false;
  #recovery = noRecovery();

  constructor({ file, defaultApps, now = Date.now }: DockStoreOptions) {
    this.#file = file;
    this.#defaultApps = defaultApps;
    this.#now = now;
    this.#writer = createFileWriter(file, () => this.#snapshot(), { delayMs: SAVE_DELAY_MS });
  }

  /** Never throws. The damaged file is kept, with everything that was dropped or repaired. */
  load(): void {
    const dock: PersistedDock | null = readJson(this.#file, sanitizePersistedDock);
    this.#recovery = dock?.recovery ?? { ...noRecovery(), unreadableFile: isDamaged(this.#file) };
    if (!dock) return;
    for (const app of dock.apps) this.#apps.set(app.appId, app);
    for (const tab of dock.tabs) this.#tabs.set(tab.tabId, tab);
    this.#currentTabId = dock.currentTabId;
    this.#isNew = dock.isNew;
    if (this.hadLoadRecovery) markDamaged(this.#file);
    if (this.isEmpty) return; // unknown file format: the windows' saved session is better than the default apps
    const upgrade = (dock.seedVersion ?? 0) < SEED_VERSION;
    if (upgrade) this.#addMissingDefaults();
    if (!dock.keepsDefaults)
      for (const { appId } of this.#defaultApps)
        if (this.#apps.get(appId)?.pinned === false) this.setPinned(appId, true);
    if (upgrade || this.hadLoadRecovery) this.#writer.schedule();
  }

  /** What the last load repaired. */
  get loadRecovery(): Readonly<DockLoadRecovery> {
    return this.#recovery;
  }

  get hadLoadRecovery(): boolean {
    return Object.values(this.#recovery).some(Boolean);
  }

  get apps(): DockAppRecord[] {
    return [...this.#apps.values()].sort((a, b) => a.order - b.order || a.appId.localeCompare(b.appId));
  }

  get tabs(): DockTabRecord[] {
    return [...this.#tabs.values()].sort((a, b) => a.order - b.order);
  }

  get currentTabId(): string {
    return this.#currentTabId;
  }

  get isEmpty(): boolean {
    return this.#tabs.size === 0;
  }

  hasApp(appId: string): boolean {
    return this.#apps.has(appId);
  }

  getApp(appId: string): DockAppRecord | undefined {
    return this.#apps.get(appId);
  }

  getTab(tabId: string): DockTabRecord | undefined {
    return this.#tabs.get(tabId);
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Writes everything to disk synchronously. Throws if the disk refuses it. */
  flush(): void {
    this.#writer.flush();
  }

  /** Writes everything one last time, so that later readers find a complete file. */
  close(): void {
    this.#writer.close();
  }

  createApp(fields: NewApp): DockAppRecord {
    const known = this.#apps.get(fields.appId);
    if (known) return known;
    const app = this.#addApp({ order: this.#now(), pinned: false, ...fields });
    this.#changed();
    return app;
  }

  /** Applies each key that is present, even if its value is empty. */
  setAppContent(appId: string, content: AppContent): void {
    this.#editApp(appId, (app) => Object.assign(app, content));
  }

  setPinned(appId: string, pinned: boolean): void {
    this.#editApp(appId, (app) => void (app.pinned = pinned));
  }

  /** Removes an app with its tabs. */
  removeApp(appId: string): void {
    for (const { tabId } of this.#tabsOf(appId)) this.#dropTab(tabId);
    this.#dropApp(appId);
    if (!this.#tabs.has(this.#currentTabId)) {
      const recent = [...this.#tabs.values()].reduce<DockTabRecord | null>(
        (best, tab) => (!best || tab.lastActive > best.lastActive ? tab : best),
        null,
      );
      this.#setCurrent(recent?.tabId ?? '');
    }
    if (this.isEmpty) this.#seed();
    this.#changed();
  }

  reorderApps(appIds: string[]): void {
    appIds.forEach((appId, order) => {
      const app = this.#apps.get(appId);
      if (app && app.order !== order) this.#touchApp(app).order = order;
    });
    this.#changed();
  }

  ensureNeverEmpty(): void {
    if (!this.isEmpty) return;
    this.#isNew = true;
    this.#seed();
    this.#changed();
  }

  /** The store started with the default apps and does not know yet whether the service has an earlier dock of this device. */
  get isNew(): boolean {
    return this.#isNew;
  }

  createTab({ background, ...fields }: NewTab): DockTabRecord {
    const tab = this.#addTab({ ...fields, lastActive: background ? 0 : this.#now() });
    if (!background) this.#select(tab);
    this.#changed();
    return tab;
  }

  /** Setting the address clears the one that the tab was created with. */
  navigateTab(tabId: string, navigation: Navigation): void {
    const tab = this.#tabs.get(tabId);
    if (!tab) return;
    Object.assign(this.#touchTab(tab), navigation, navigation.url !== undefined && { customUrl: '' });
    this.#changed();
  }

  selectTab(tabId: string): void {
    const tab = this.#tabs.get(tabId);
    if (!tab) return;
    this.#select(tab);
    this.#changed();
  }

  closeTab(tabId: string): void {
    const tab = this.#tabs.get(tabId);
    if (!tab) return;
    const app = this.#apps.get(tab.appId);
    const losesCurrent = this.#currentTabId === tabId || !this.#tabs.has(this.#currentTabId);
    const successor = losesCurrent || app?.selectedTabId === tabId ? this.#successorOf(tab) : null;
    this.#dropTab(tabId);
    const siblings = this.#tabsOf(tab.appId);
    if (app && siblings.length === 0 && !app.pinned) this.#dropApp(app.appId);
    else if (app?.selectedTabId === tabId) {
      this.#touchApp(app).selectedTabId = (successor?.appId === app.appId ? successor : lowest(siblings))?.tabId ?? '';
    }
    if (losesCurrent) {
      if (successor) this.#select(successor);
      else this.#setCurrent('');
    }
    if (this.isEmpty) this.#seed();
    this.#changed();
  }

  /** The tab's old container stays, even if it is now empty. */
  moveTab(tabId: string, appId: string): void {
    const tab = this.#tabs.get(tabId);
    const target = this.#apps.get(appId);
    if (!tab || !target || tab.appId === appId) return;
    const source = this.#apps.get(tab.appId);
    Object.assign(this.#touchTab(tab), { appId, order: this.#nextOrder() });
    if (source?.selectedTabId === tabId)
      this.#touchApp(source).selectedTabId = lowest(this.#tabsOf(source.appId))?.tabId ?? '';
    if (!this.#tabs.has(target.selectedTabId)) this.#touchApp(target).selectedTabId = tabId;
    this.#changed();
  }

  /** Sorts the tabs with as few changes as possible, since each changed tab is sent to the other devices. */
  arrangeTabs(tabIds: string[]): void {
    const tabs = tabIds.map((id) => this.#tabs.get(id)).filter((tab) => tab !== undefined);
    const orders = spreadOrders(tabs.map(({ order }) => order));
    if (!orders) return;
    this.#lastOrder = null;
    tabs.forEach((tab, position) => {
      if (tab.order !== orders[position]) this.#touchTab(tab).order = orders[position]!;
    });
    this.#changed();
  }

  /** Replaces everything in the dock and writes it to disk before returning. */
  replace({ apps, tabs, currentTabId }: Contents): void {
    this.#apps.clear();
    this.#tabs.clear();
    for (const app of apps) this.#apps.set(app.appId, app);
    for (const tab of tabs) this.#tabs.set(tab.tabId, tab);
    this.#currentTabId = currentTabId;
    this.#lastOrder = null;
    this.#isNew = false;
    this.#changed();
    this.#writer.flush();
  }

  #snapshot() {
    return {
      apps: this.apps,
      tabs: this.tabs,
      currentTabId: this.#currentTabId,
      seedVersion: SEED_VERSION,
      keepsDefaults: true,
      ...(this.#isNew && { isNew: true }),
    };
  }

  #changed(): void {
    this.#writer.schedule();
    for (const listener of this.#listeners) listener();
  }

  #nextRev(): string {
    return `${this.#now().toString(36).padStart(9, '0')}-${(++this.#revisions).toString(36).padStart(4, '0')}`;
  }

  #nextOrder(): number {
    if (this.#lastOrder === null) {
      this.#lastOrder = -1;
      for (const { order } of this.#tabs.values()) if (order > this.#lastOrder) this.#lastOrder = order;
    }
    return ++this.#lastOrder;
  }

  #tabsOf(appId: string): DockTabRecord[] {
    const own: DockTabRecord[] = [];
    for (const tab of this.#tabs.values()) if (tab.appId === appId) own.push(tab);
    return own;
  }

  #touchApp(app: DockAppRecord): DockAppRecord {
    app.rev = this.#nextRev();
    return app;
  }

  #touchTab(tab: DockTabRecord): DockTabRecord {
    tab.rev = this.#nextRev();
    return tab;
  }

  #editApp(appId: string, edit: (app: DockAppRecord) => void): void {
    const app = this.#apps.get(appId);
    if (!app) return;
    edit(this.#touchApp(app));
    this.#changed();
  }

  #addApp(fields: Omit<DockAppRecord, 'selectedTabId' | 'rev'>): DockAppRecord {
    const app = this.#touchApp({ ...fields, selectedTabId: '', rev: '' });
    this.#apps.set(app.appId, app);
    return app;
  }

  #addTab(fields: Omit<NewTab, 'background'> & Pick<DockTabRecord, 'lastActive'>): DockTabRecord {
    const tabId = fields.tabId ?? randomUUID().replaceAll('-', '').slice(0, 21);
    const tab = this.#touchTab({ backStack: [], fwdStack: [], ...fields, tabId, order: this.#nextOrder(), rev: '' });
    this.#tabs.set(tabId, tab);
    return tab;
  }

  #dropApp(appId: string): void {
    this.#apps.delete(appId);
  }

  #dropTab(tabId: string): void {
    this.#lastOrder = null;
    this.#tabs.delete(tabId);
  }

  #select(tab: DockTabRecord): void {
    this.#touchTab(tab).lastActive = this.#now();
    const app = this.#apps.get(tab.appId);
    if (app && app.selectedTabId !== tab.tabId) this.#touchApp(app).selectedTabId = tab.tabId;
    this.#setCurrent(tab.tabId);
  }

  #setCurrent(tabId: string): void {
    this.#currentTabId = tabId;
  }

  /** The previous tab in its container, else the next one, else the last tab of the nearest container that has any. */
  #successorOf(tab: DockTabRecord): DockTabRecord | null {
    const siblings = this.#tabsOf(tab.appId).sort((a, b) => a.order - b.order);
    const position = siblings.indexOf(tab);
    const near = siblings[position - 1] ?? siblings[position + 1];
    if (near) return near;
    const last = new Map<string, DockTabRecord>();
    for (const other of this.tabs) if (other !== tab) last.set(other.appId, other);
    const apps = this.apps;
    const home = apps.findIndex(({ appId }) => appId === tab.appId);
    const walk = home < 0 ? apps : [...apps.slice(0, home).reverse(), ...apps.slice(home + 1)];
    return walk.map(({ appId }) => last.get(appId)).find(Boolean) ?? null;
  }

  #seed(): void {
    this.#defaultApps.forEach((entry, position) => {
      const tab = this.#addDefaultApp(entry, position, position === 0 ? this.#now() : 0);
      if (position === 0) this.#currentTabId = tab.tabId;
    });
    this.#addFavorites();
  }

  #addMissingDefaults(): void {
    let order = Math.max(-1, ...[...this.#apps.values()].map((app) => app.order)) + 1;
    for (const entry of this.#defaultApps) if (!this.#apps.has(entry.appId)) this.#addDefaultApp(entry, order++, 0);
    this.#addFavorites();
    if (!this.#tabs.has(this.#currentTabId)) this.#setCurrent(this.tabs[0]?.tabId ?? '');
  }

  #addDefaultApp({ appId, title, origin }: DefaultApp, order: number, lastActive: number): DockTabRecord {
    const app =
      this.#apps.get(appId) ??
      this.#addApp({
        appId,
        type: 'pwa',
        title,
        icon: `${origin}icon.png`,
        startUrl: origin,
        scope: origin,
        order,
        pinned: true,
      });
    const tab = this.#addTab({ appId, customUrl: origin, lastActive });
    this.#touchApp(app).selectedTabId = tab.tabId;
    return tab;
  }

  #addFavorites(): void {
    if (this.#apps.has(FAVORITES_GROUP_ID)) return;
    this.#addApp({
      appId: FAVORITES_GROUP_ID,
      type: 'group',
      title: 'Favorites',
      icon: 'star',
      themeColor: '#f08c00',
      order: 1000,
      pinned: false,
    });
  }
}

const lowest = (tabs: DockTabRecord[]): DockTabRecord | null =>
  tabs.reduce<DockTabRecord | null>((first, tab) => (!first || tab.order < first.order ? tab : first), null);
