/**
 * One device's open tabs, for the windows that look at it. Each window asks for what it does not have yet, so thousands of tabs are sent
 * only once, in parts that are too small to delay a frame.
 */
import type { DeviceSnapshot, DeviceTab } from '../../shared/bridge/sync.ts';
import type { DeviceDock } from './engine.ts';

const PART = 400;

type Changed = { version: number; tab: DeviceTab | null; rev: string };

export class DeviceTabs {
  readonly #part: number;
  /** Changes by tab id, the latest one last. Closed tabs have no `tab`. */
  readonly #changes = new Map<string, Changed>();
  readonly #begin: number;
  #version: number;
  #apps: DeviceSnapshot['apps'] = [];

  /** Versions start at the current time. So whatever a window knows from an earlier look has a lower version and is ignored. */
  constructor({ now = Date.now(), part = PART } = {}) {
    this.#begin = now;
    this.#version = now;
    this.#part = part;
  }

  /** Updates to the current dock. Returns whether anything has changed. */
  take({ apps, tabs }: Pick<DeviceDock, 'apps' | 'tabs'>): boolean {
    const before = this.#version;
    // As in the sidebar, folders of saved pages come after what is open: there may be thousands of bookmarks.
    const saving = new Set(tabs.filter(({ savedUrl }) => savedUrl).map(({ appId }) => appId));
    const holdsSaved = ({ appId, type }: (typeof apps)[number]) => Number(type === 'group' && saving.has(appId));
    const inOrder = apps.toSorted((a, b) => holdsSaved(a) - holdsSaved(b));
    this.#apps = inOrder.map(({ appId, title, icon }) => ({
      id: appId,
      title: title ?? '',
      ...(isShort(icon) && { icon }),
    }));
    const byId = new Map(apps.map((app) => [app.appId, app]));
    const open = new Set(tabs.map(({ tabId }) => tabId));
    for (const { tabId, appId, url, customUrl, title, favicon, order, rev } of tabs) {
      if (this.#changes.get(tabId)?.rev === rev) continue;
      const app = byId.get(appId);
      const icon = favicon || (app?.type === 'group' ? undefined : app?.icon); // a group's icon is the name of a drawing
      this.#change(tabId, rev, {
        id: tabId,
        app: appId,
        url: url || customUrl || '',
        title: title || app?.title || '',
        ...(isShort(icon) && { favicon: icon }),
        order,
      });
    }
    for (const [id, { tab }] of this.#changes) if (tab && !open.has(id)) this.#change(id, '', null);
    return this.#version > before;
  }

  since(version: number): DeviceSnapshot {
    const whole = version < this.#begin;
    const news = [...this.#changes].filter(([, change]) => (whole ? change.tab : change.version > version));
    const part = news.slice(0, this.#part);
    return {
      apps: this.#apps,
      tabs: part.flatMap(([, { tab }]) => tab ?? []),
      gone: part.flatMap(([id, { tab }]) => (tab ? [] : [id])),
      whole,
      version: part.length < news.length ? part.at(-1)![1].version : this.#version,
      more: part.length < news.length,
    };
  }

  #change(id: string, rev: string, tab: DeviceTab | null): void {
    this.#changes.delete(id);
    this.#changes.set(id, { version: ++this.#version, tab, rev });
  }
}

/** Inline images would make up most of the data, and the panel draws its own icons. */
const isShort = (icon: string | undefined): icon is string => icon !== undefined && icon.length < 500;
