/**
 * Warnings over tabs that would have opened a known threat. They are checked here before a page loads, and reported by the main process
 * when a page leads somewhere else.
 */
import type { AssessThreat } from '../../shared/threats.ts';
import { tell } from '../host/vantle.ts';
import { homePage } from '../state/boot-record.ts';
import { contentIdsRef, tabIdForWebContents } from '../state/refs.ts';
import { focusPage } from '../ui/focus-page.ts';
import { forgetThreat, threatTo, warnOfThreat } from './page-trouble.ts';
import type { TabPage } from './tab-page.ts';

declare global {
  /** The address check used by this window's request filter. Undefined where there is no engine. */
  var vantleThreats: AssessThreat | undefined;
}

export const assess = (url: string) => globalThis.vantleThreats?.(url) ?? null;

type Blocked = Parameters<Parameters<typeof vantle.onThreatBlocked>[0]>[0];

export class ThreatWarnings {
  /** Threats in pages whose tab isn't known yet, by page ID. */
  readonly #early = new Map<number, Blocked>();
  readonly #replace: (tabId: string, url: string) => Promise<void>;

  /** `replace` gives a tab a new page. */
  constructor(replace: (tabId: string, url: string) => Promise<void>) {
    this.#replace = replace;
  }

  /** Listens for blocked threats until the returned function is called. */
  listen(): () => void {
    return vantle.onThreatBlocked((blocked) => {
      const tabId = tabIdForWebContents(contentIdsRef.current(), blocked.webContentsId);
      if (tabId) void this.#warn(tabId, blocked);
      else this.#early.set(blocked.webContentsId, blocked);
    });
  }

  async #warn(tabId: string, { url, verdict, webContentsId, opened }: Blocked): Promise<void> {
    if (opened) await this.#replace(tabId, 'about:blank');
    warnOfThreat(tabId, { url, verdict, ...(!opened && { webContentsId }) });
  }

  /** The user is navigating a tab to this address. True if it is blocked; the tab then says so. */
  refuses(tabId: string, url: string, page?: TabPage): boolean {
    const verdict = assess(url);
    if (!verdict) {
      forgetThreat(tabId);
      return false;
    }
    warnOfThreat(tabId, { url, verdict });
    if (page) this.attached(page);
    return true;
  }

  /** The main process must know what was blocked in which page, in case it was a mistake. */
  attached({ tabId, view }: TabPage): void {
    const early = this.#early.get(view.id);
    this.#early.delete(view.id);
    if (early) void this.#warn(tabId, early);
    const threat = early ? null : threatTo(tabId);
    if (!threat || view.id < 0) return;
    void tell('threat-warning', { url: threat.url, webContentsId: view.id });
    warnOfThreat(tabId, { ...threat, webContentsId: view.id });
  }

  /** Returns the tab to the page that is still under the warning, to the last harmless one, or home. */
  leave(page: TabPage): void {
    const { tabId, view, behind } = page;
    void tell('threat-report-dismiss', { webContentsId: view.id });
    forgetThreat(tabId);
    focusPage();
    if (view.url && view.url !== 'about:blank') return;
    const last = (view.stacks.backStack ?? behind).findLast((url) => !assess(url));
    if (last) view.undo(last);
    else void this.#replace(tabId, homePage()); // the blocked page may still be ending and would take a new load with it
  }
}
