/** The first account's tabs, as background pages see them. */
import type { Contents, Unlisten } from '../../platform/index.ts';
import { type Shell, tell } from '../shell/index.ts';

export type TabRecord = { id: string; url: string; title: string; active: boolean };

export class Tabs {
  readonly #shell: Shell;
  readonly #styles = new WeakMap<Contents, Map<string, Unlisten>>();

  constructor(shell: Shell) {
    this.#shell = shell;
  }

  query(activeOnly: boolean): TabRecord[] {
    const tabs = this.#guests().map(recordOf);
    return activeOnly ? tabs.filter(({ active }) => active) : tabs;
  }

  /** Answers at once; the page gets its id when it is there. */
  create(url = 'about:blank', active: boolean): TabRecord {
    const { windows } = this.#shell;
    const front = windows.active();
    const window = front && windows.normal().includes(front) ? front : windows.primary();
    if (window) void tell(window, 'vantle:new-tab', { url, background: false });
    return { id: '', url, title: '', active };
  }

  update(id: string, url: string | undefined): TabRecord | null {
    const page = this.#find(id);
    if (page && url !== undefined) void page.load(url).catch(() => {}); // it was closed meanwhile
    return page ? recordOf(page) : null;
  }

  remove(ids: string[]): void {
    for (const id of ids) this.#find(id)?.close();
  }

  async insertStyle(bundleId: string, id: string, css: string): Promise<void> {
    const page = this.#find(id);
    if (!page) throw new Error(`no such tab: ${id}`);
    const remove = await page.insertStyle(css);
    const styles = this.#styles.get(page) ?? new Map<string, Unlisten>();
    this.#styles.set(page, styles);
    const key = `${bundleId} ${css}`;
    styles.get(key)?.();
    styles.set(key, remove);
  }

  removeStyle(bundleId: string, id: string, css: string): void {
    const page = this.#find(id);
    const styles = page && this.#styles.get(page);
    styles?.get(`${bundleId} ${css}`)?.();
    styles?.delete(`${bundleId} ${css}`);
  }

  #guests(): Contents[] {
    return this.#shell.platform.sessions.default
      .contents()
      .filter(({ kind, url }) => kind === 'guest' && !url.startsWith('quib-ext:'));
  }

  #find(id: string): Contents | undefined {
    return this.#guests().find((page) => String(page.id) === id);
  }
}

const recordOf = ({ id, url, title, focused }: Contents): TabRecord => ({
  id: String(id),
  url,
  title,
  active: focused,
});
