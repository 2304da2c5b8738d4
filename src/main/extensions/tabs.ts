/** The first account's tabs, as background pages see them. */
import type { Contents, Unlisten } from '../../platform/index.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { type Shell, tell } from '../shell/index.ts';

export type TabRecord = { id: string; url: string; title: string; active: boolean };

export class Tabs {
  readonly #shell: Shell;
  /** The focused page, or the one that had focus before the frame: pressing an extension's button refers to that page. */
  #inUse: Contents | null = null;
  readonly #styles = new WeakMap<Contents, Map<string, Unlisten>>();

  constructor(shell: Shell) {
    this.#shell = shell;
  }

  watch(page: Contents): void {
    page.on('focus', () => {
      if (!isExtensionPopup(page)) this.#inUse = page;
    });
  }

  query(activeOnly: boolean): TabRecord[] {
    const tabs = this.#guests().map(this.#recordOf);
    return activeOnly ? tabs.filter(({ active }) => active) : tabs;
  }

  /** Returns immediately; the tab gets its page id later. */
  create(url = 'about:blank', active: boolean): TabRecord {
    const window = this.#shell.windows.inUse();
    if (window) void tell(window, 'vantle:new-tab', { url, background: false });
    return { id: '', url, title: '', active };
  }

  update(id: string, url: string | undefined): TabRecord | null {
    const page = this.#find(id);
    if (page && url !== undefined) void page.load(url).catch(() => {}); // the tab was closed in the meantime
    return page ? this.#recordOf(page) : null;
  }

  remove(ids: string[]): void {
    for (const id of ids) this.#find(id)?.close();
  }

  async insertStyle(bundleId: string, id: string, css: string): Promise<void> {
    const page = this.#find(id);
    if (!page) throw new Error(`no such tab: ${id}`);
    // Styles can read what a page shows and cover its prompts.
    if (isTrustedOrigin(page.url, this.#shell.settings)) throw new Error('extensions may not change this page');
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
      .filter((page) => page.kind === 'guest' && !isExtensionPopup(page));
  }

  #find(id: string): Contents | undefined {
    return this.#guests().find((page) => String(page.id) === id);
  }

  #recordOf = (page: Contents): TabRecord => ({
    id: String(page.id),
    url: page.url,
    title: page.title,
    active: page === this.#inUse,
  });
}

/** Whether the page is the popup of an extension's button, which is not a tab. */
export const isExtensionPopup = ({ wanted }: Contents): boolean => wanted.startsWith('quib-ext:');
