/** Several windows that edit one dock at once, with messages that arrive late and calls that fail, all drawn from one seed. */
import { DockClient, type DockModel } from '../../../shared/dock-client.ts';
import type { ChromeTab, DockPatch, DockStructure, SessionReply, SessionWrite } from '../../../shared/records.ts';
import { DockScope } from '../dock-scope.ts';
import type { DockStore } from '../dock-store.ts';

export type Random = (below: number) => number;

export function seeded(seed: number): Random {
  let state = seed >>> 0;
  return (below) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/** What the users did, by names that are never ids: the titles of tabs, apps, and groups. */
export type Expected = { tabs: Set<string>; apps: Set<string>; groups: Set<string> };

type Page = {
  id: number;
  client: DockClient;
  model: DockModel;
  toMain: (() => void)[];
  events: (() => void)[];
  replies: (() => void)[];
  ready: boolean;
  last: number;
};

export class Simulation {
  readonly expected: Expected = { tabs: new Set(), apps: new Set(), groups: new Set() };
  /** The addresses of tabs that only one window navigated. */
  readonly addresses = new Map<string, { webContentsId: number; url: string }>();
  readonly pages: Page[] = [];
  scope: DockScope;
  /** Work that main or a window has deferred. */
  #timers: (() => void)[] = [];
  readonly #random: Random;
  #names = 0;
  #pageIds = 0;

  constructor(random: Random, dock: DockStructure, store?: DockStore) {
    this.#random = random;
    this.scope = this.open(dock, store);
    for (const { title } of dock.tabs) this.expected.tabs.add(title);
    for (const { title } of dock.apps) this.expected.apps.add(title);
    for (const { title } of dock.groups) this.expected.groups.add(title);
  }

  /** Main starts or restarts with this dock; there are no windows yet. */
  open(dock: DockStructure, store?: DockStore): DockScope {
    this.pages.length = 0;
    this.#timers = [];
    return (this.scope = new DockScope({
      dock,
      store,
      view: { activeTabId: null, activeAppId: null, split: null },
      later: (run) => void this.#later(run),
      send: (webContentsId, patch) => {
        const page = this.pages.find(({ id }) => id === webContentsId);
        page?.events.push(() => this.#receive(page, structuredClone(patch)));
      },
    }));
  }

  openWindow(): Page {
    const page: Page = {
      id: ++this.#pageIds,
      model: { tabs: [], apps: [], groups: [], activeTabId: null, activeAppId: null, split: null },
      toMain: [],
      events: [],
      replies: [],
      ready: false,
      last: Math.max(0, ...this.pages.map(({ last }) => last)),
      client: new DockClient({
        after: (_ms, run) => this.#later(run),
        model: () => page.model,
        apply: (patch) => this.change(page, patch),
        send: (payload) => this.#send(page, structuredClone(payload)),
      }),
    };
    this.pages.push(page);
    page.toMain.push(() => {
      this.scope.join(page.id);
      const { current, revision: dockRevision, version: dockVersion } = this.scope;
      const state = structuredClone({ ...current, activeTabId: current.tabs[0]?.id ?? null });
      page.events.push(() => {
        page.model = { ...page.model, ...state, tabs: state.tabs.map((tab) => ({ ...tab, hibernated: true })) };
        page.ready = true;
        count(page);
        page.client.start({ dockRevision, dockVersion });
      });
    });
    return page;
  }

  /** The page closes at once; messages it already sent still arrive. */
  closeWindow(page: Page): void {
    page.client.dispose();
    while (page.toMain.length > 0) page.toMain.shift()!();
    this.scope.leave(page.id);
    this.pages.splice(this.pages.indexOf(page), 1);
  }

  /** Performs one random step: a user action or the delivery of a message. */
  async step(): Promise<void> {
    const waiting = this.#queues().filter(({ length }) => length > 0);
    const ready = this.pages.filter((page) => page.ready);
    if (waiting.length > 0 && (ready.length === 0 || this.#random(3) > 0)) this.#pick(waiting).shift()!();
    else if (ready.length > 0) this.#edit(this.#pick(ready));
    for (let turn = 0; turn < 4; turn++) await Promise.resolve();
  }

  /** All users stop, and every message is delivered. */
  async settle(): Promise<void> {
    for (;;) {
      const next = this.#queues().find(({ length }) => length > 0);
      if (!next) break;
      next.shift()?.();
      for (let turn = 0; turn < 4; turn++) await Promise.resolve();
    }
  }

  #later(run: () => void): () => void {
    this.#timers.push(run);
    return () => void (this.#timers = this.#timers.filter((other) => other !== run));
  }

  #queues(): (() => void)[][] {
    return [this.#timers, ...this.pages.flatMap(({ toMain, events, replies }) => [toMain, events, replies])];
  }

  #receive(page: Page, patch: DockPatch): void {
    page.client.receive(patch);
  }

  #send(page: Page, payload: SessionWrite): Promise<SessionReply> {
    return new Promise((resolve, reject) => {
      page.toMain.push(() => {
        const luck = this.#random(20);
        const answer: SessionReply | null =
          luck === 0
            ? { ok: false, reason: 'rate-limited', limit: 300, windowMs: 60_000 }
            : luck === 1
              ? null
              : this.scope.write(page.id, payload);
        page.replies.push(() => (answer ? resolve(answer) : reject(new Error('The connection broke.'))));
      });
    });
  }

  /** Applies a change in a window. */
  change(page: Page, patch: Partial<DockModel>): void {
    page.model = { ...page.model, ...patch };
    count(page);
    page.client.storeChanged();
  }

  #edit(page: Page): void {
    const change = this.#draw(page);
    if (change) this.change(page, change);
  }

  /** The user's next action, or null if it is not possible. */
  #draw(page: Page): Partial<DockModel> | null {
    const { tabs, apps, groups } = page.model;
    const { expected } = this;
    const tab = tabs[this.#random(tabs.length)];
    const changed = (change: Partial<ChromeTab>) => ({
      tabs: tabs.map((other) => (other === tab ? { ...other, ...change } : other)),
    });
    switch (this.#random(11)) {
      case 0:
      case 1:
      case 2: {
        const made = this.#tab(page, groups.length > 0 && this.#random(2) ? { group: this.#pick(groups).id } : {});
        return { tabs: tabs.toSpliced(this.#random(tabs.length + 1), 0, made), activeTabId: made.id };
      }
      case 3:
        if (tabs.length < 2 || !tab) return null;
        expected.tabs.delete(tab.title);
        return { tabs: tabs.filter((other) => other !== tab) };
      case 4:
        return { tabs: [...tabs].sort(() => this.#random(3) - 1) };
      case 5: {
        const title = this.#name('group');
        expected.groups.add(title);
        return { groups: [...groups, { id: nextId(page, 'g'), title, order: groups.length }] };
      }
      case 6: {
        const gone = groups[this.#random(groups.length)];
        if (!gone) return null;
        expected.groups.delete(gone.title);
        return {
          groups: groups.filter((group) => group !== gone),
          tabs: tabs.map((other) => (other.group === gone.id ? { ...other, group: null } : other)),
        };
      }
      case 7: {
        const title = this.#name('app');
        expected.apps.add(title);
        const id = nextId(page, 'a');
        const made = this.#tab(page, { app: id });
        return {
          tabs: [...tabs, made],
          apps: [...apps, { id, type: 'pwa', title, order: apps.length, pinned: false, selectedTabId: made.id }],
          activeTabId: made.id,
          activeAppId: id,
        };
      }
      case 8: {
        const gone = apps[this.#random(apps.length)];
        const left = tabs.filter((other) => other.app !== gone?.id);
        if (!gone || left.length === 0) return null;
        expected.apps.delete(gone.title);
        for (const other of tabs) if (other.app === gone.id) expected.tabs.delete(other.title);
        return { apps: apps.filter((app) => app !== gone), tabs: left };
      }
      case 9:
        return tab ? changed({ url: this.#visit(page, tab), loading: true, hibernated: false }) : null;
      default:
        return tab?.app ? null : changed({ group: groups[this.#random(groups.length)]?.id ?? null });
    }
  }

  #tab(page: Page, owner: Partial<ChromeTab>): ChromeTab {
    const title = this.#name('tab');
    this.expected.tabs.add(title);
    return {
      id: nextId(page, 't'),
      app: null,
      group: null,
      url: `https://site.test/${title}`,
      title,
      loading: true,
      canGoBack: false,
      canGoForward: false,
      hibernated: false,
      crashed: false,
      ...owner,
    };
  }

  #visit({ id }: Page, { title }: ChromeTab): string {
    const url = `https://site.test/${this.#name('page')}`;
    const before = this.addresses.get(title)?.webContentsId ?? id;
    this.addresses.set(title, { webContentsId: before === id ? id : 0, url });
    return url;
  }

  #name(kind: string): string {
    return `${kind} ${++this.#names}`;
  }

  #pick<T>(list: T[]): T {
    return list[this.#random(list.length)]!;
  }
}

/** Counts like the chrome page, from what the window has seen, so that two windows often pick the same id. */
function count(page: Page): number {
  const { tabs, apps, groups } = page.model;
  return (page.last = Math.max(
    page.last,
    ...[...tabs, ...apps, ...groups].map(({ id }) => Number(/^.(\d{1,9})(?!\w)/.exec(id)?.[1] ?? 0)),
  ));
}

const nextId = (page: Page, kind: 't' | 'a' | 'g'): string => `${kind}${(page.last = count(page) + 1)}`;
