/** What the user does with the pages: back, forward, reload, find, and edit in the page in front. */
import { addTab, dockOf } from '../state/app-model.ts';
import { type ContentNav, coverRef } from '../state/refs.ts';
import type { ChromeStore } from '../state/store.ts';
import { tabById } from '../state/store-context.ts';
import type { GuestView } from './guest-view.ts';
import type { KeyboardTurn } from './keyboard/turn.ts';
import type { Leaving } from './leaving.ts';
import { leavesApp } from './navigation-policy.ts';
import { waitsItself, askToResend, isAskedToLeave, isStandingStill } from './page-dialog.ts';
import { clearTrouble, mayResend, threatTo, type Trouble, troubleOf } from './page-trouble.ts';
import { closePopup, leavePopup } from './popup-frame.ts';
import type { TabPage } from './tab-page.ts';
import type { ThreatWarnings } from './threat-warnings.ts';

/** What leaves nothing to reload. */
const HAS_NO_PAGE: ReadonlySet<Trouble['kind']> = new Set(['crashed', 'stopped', 'answered']);

type Pages = {
  store: ChromeStore;
  keyboard: KeyboardTurn;
  leaving: Leaving;
  threats: ThreatWarnings;
  active(): TabPage | undefined;
  of(tabId: string): TabPage | undefined;
  /** Sets the address for a tab whose page doesn't exist yet. */
  openWith(tabId: string, url: string): void;
  /** Replaces a page that would never navigate away. */
  replace(tabId: string, url: string): Promise<void>;
};
type PageNav = Omit<
  ContentNav,
  | keyof KeyboardTurn['nav']
  | 'mayClose'
  | 'keepAwake'
  | 'isWritten'
  | 'wouldMiss'
  | 'isInCall'
  | 'keepClosed'
  | 'endClosed'
  | 'closedWithWork'
>;

export function pageNav({ store, keyboard, leaving, threats, active, of, openWith, replace }: Pages): PageNav {
  const front = () => active()?.front;
  const isBelowReader = () => {
    const page = active();
    return page !== undefined && keyboard.isBelowReader(page);
  };

  const step = (way: 1 | -1) => {
    const page = active();
    const popup = page?.popup;
    const go = (view: GuestView) => (way === 1 ? view.forward() : view.back());
    if (!popup) page && leaving.leave(page, way, () => go(page.view));
    else if (way === 1 ? popup.canGoForward : popup.canGoBack) void leavePopup(popup, way, () => go(popup));
    else if (way === -1) closePopup(popup.element); // going back from a popup's first page returns to its opener
  };

  const loadInTab = (tabId: string, url: string) => {
    const page = of(tabId);
    if (page && threats.refuses(tabId, url, page)) return;
    if (page) {
      return leaving.leave(page, url, () => {
        keyboard.forget(page);
        store.dispatch({ tabPatch: { id: tabId, patch: { goingTo: url } } });
        if (page.hangs || isStandingStill(page.frame)) void replace(tabId, url);
        else page.load(url);
      });
    }
    openWith(tabId, url);
    if (!tabById(store.getState().tabs, tabId)?.crashed) return;
    clearTrouble(tabId);
    store.dispatch({ tabPatch: { id: tabId, patch: { crashed: false } } });
  };

  const reload = async (options?: { ignoreCache?: boolean }) => {
    const page = active();
    const popup = page?.popup;
    if (popup) {
      if (isAskedToLeave(popup.element.parentElement!)) return;
      if (!popup.posted || (await askToResend(popup.element)))
        await leavePopup(popup, null, () => popup.reload(options));
      return;
    }
    const { activeTabId } = store.getState();
    const threat = threatTo(activeTabId);
    if (activeTabId && threat) return loadInTab(activeTabId, threat.url); // the list may have changed
    const trouble = troubleOf(activeTabId);
    if (trouble && HAS_NO_PAGE.has(trouble.kind)) return trouble.recover();
    if (!page || waitsItself(page.frame)) return;
    if (!(await mayResend(page.view, trouble))) return;
    leaving.leave(page, null, () => page.view.reload(options));
  };

  return {
    loadInTab,
    loadURL(url) {
      const popup = active()?.popup;
      if (popup) return void leavePopup(popup, url, () => popup.load(url));
      const { activeTabId, activeAppId, apps } = store.getState();
      const app = apps.find(({ id }) => id === activeAppId);
      // An address outside the app would end up in its own tab anyway, so the app's page can stay.
      if (app && leavesApp(app, url)) store.dispatch((state) => addTab(dockOf(state), url));
      else if (activeTabId) loadInTab(activeTabId, url);
    },
    back() {
      const page = active();
      if (page && threatTo(page.tabId)) threats.leave(page);
      else if (page && troubleOf(page.tabId)?.kind === 'answered') page.goBehind();
      else step(-1);
    },
    toSafety(tabId) {
      const page = of(tabId);
      if (page) threats.leave(page);
    },
    forward: () => step(1),
    reload: (options) => void reload(options),
    stop: () => front()?.stop(),
    closePopup() {
      // A question may be the popup's or that of the page below. In the palette, "Close tab" means the tab.
      const above = document.activeElement?.closest('.page-dialog, .reader, .cmdk') ?? active()?.popup?.element;
      return above !== undefined && closePopup(above);
    },
    edit: (operation) => front()?.edit(operation),
    copyImageAt: (x, y) => front()?.copyImageAt(x, y),
    replaceMisspelling: (word) => front()?.replaceMisspelling(word),
    isFile: () => front()?.isFile === true,
    downloadURL: (url) => front()?.download(url),
    findInPage: (text, options) => (isBelowReader() ? coverRef.current : front())?.find(text, options),
    stopFindInPage: () => (isBelowReader() ? coverRef.current : active())?.stopFind(),
  };
}
