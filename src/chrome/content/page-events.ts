/** What happens in a tab's page, told to the store, the history and the tab's neighbours. */
import { tabUrl } from '../../shared/history-url.ts';
import type { ChromeTab } from '../../shared/records.ts';
import { addTab, dockOf, selectTab } from '../state/app-model.ts';
import type { BrowsingHistoryStore } from '../state/browsing-history.ts';
import { closeTabOfPage } from '../state/closed-tabs.ts';
import type { ChromeStore } from '../state/store.ts';
import { tabById } from '../state/store-context.ts';
import { decideNav, type NavPolicyState, newNavPolicyState } from './navigation-policy.ts';
import { clearTrouble, setTrouble } from './page-trouble.ts';
import {
  advanceClosedTabNavigationReplay,
  cancelClosedTabNavigationReplay,
  isClosedTabNavigationReplay,
} from './recently-closed-navigation.ts';
import type { TabPage } from './tab-page.ts';
import { watchPage } from './watch-page.ts';

const ABORTED = -3;

type Host = {
  store: ChromeStore;
  history: BrowsingHistoryStore;
  stoppedLoading(tabId: string): void;
};

/** Returns the way to stop following the page. */
export function followPage(page: TabPage, { store, history, stoppedLoading }: Host): () => void {
  const { tabId, view } = page;
  const patch = (fields: Partial<ChromeTab>) => store.dispatch({ tabPatch: { id: tabId, patch: fields } });
  const tab = () => tabById(store.getState().tabs, tabId);
  const watch = watchPage(tabId, view, history);
  let policy: NavPolicyState | undefined;

  const giveUpReplay = () => {
    cancelClosedTabNavigationReplay(tabId);
    page.pendingRestore = null;
    hideReplay();
  };
  /** The pages on a reopened tab's way are nothing to look at. */
  const hideReplay = () => {
    page.frame.style.opacity = isClosedTabNavigationReplay(tabId) ? '0' : '';
  };
  hideReplay();

  const arrived = (url: string, mainFrame: boolean) => {
    if (mainFrame) clearTrouble(tabId);
    const here = tab();
    const app = store.getState().apps.find(({ id }) => id === here?.app);
    policy ??= newNavPolicyState(here?.url ?? url);
    const decision = decideNav({ app, url, now: Date.now(), state: policy, mainFrame });
    if (decision.kind === 'ignore') return;
    if (decision.kind === 'spawn-and-restore') {
      giveUpReplay();
      store.dispatch((state) => addTab(dockOf(state), decision.url, { after: tabId }));
      page.load(decision.restore);
      return;
    }
    const step = advanceClosedTabNavigationReplay(tabId, url);
    hideReplay();
    // After this event, so that whoever else hears it sees the tab where it is.
    if (step?.kind === 'load') return void setTimeout(() => page.load(step.url));
    if (step?.kind === 'back') return void setTimeout(() => view.back());
    if (step?.instead) return void setTimeout(() => page.load(step.instead!));
    if (step?.url) page.pendingRestore = { url: step.url, scroll: step.scroll, form: step.form };
    if (!isClosedTabNavigationReplay(tabId)) history.recordTabNavigation(tabId, url);
    history.recordNavigation({ url, title: here?.title });
    // The address to wake at has served; kept any longer it would bring the tab back to an old page.
    patch({ url: tabUrl(url), canGoBack: page.canGoBack, canGoForward: page.canGoForward, cachedUrl: undefined });
  };

  const stopped = async () => {
    const { failedUrl, pendingRestore } = page;
    const { url } = view;
    page.failedUrl = page.pendingRestore = null;
    const isReplaying = isClosedTabNavigationReplay(tabId);
    patch({
      loading: isReplaying,
      canGoBack: page.canGoBack,
      canGoForward: page.canGoForward,
      ...(url && !failedUrl && !isReplaying && { url: tabUrl(url) }),
    });
    stoppedLoading(tabId);
    if (failedUrl || isReplaying) return;
    const wanted = tab()?.url;
    if (!url && wanted) {
      return setTrouble(tabId, { kind: 'stopped', url: wanted }, () => {
        clearTrouble(tabId);
        page.load(wanted);
      });
    }
    if (pendingRestore?.url === url) await page.restore(pendingRestore);
    watch.restart();
  };

  const stops = [
    view.on('start-loading', () => patch({ loading: true })),
    view.on('navigate', ({ url, mainFrame }) => arrived(url, mainFrame)),
    view.on('title', (title) => {
      if (isClosedTabNavigationReplay(tabId)) return;
      history.updateTitle(view.url || (tab()?.url ?? ''), title);
      patch({ title });
    }),
    view.on('favicons', ([favicon]) => patch({ favicon })),
    view.on('stop-loading', () => void stopped()),
    view.on('load-failed', ({ code, url, mainFrame }) => {
      if (!mainFrame || code === ABORTED) return;
      const wanted = isClosedTabNavigationReplay(tabId) ? tab()?.url : null;
      giveUpReplay();
      page.failedUrl = url;
      // An earlier page of a reopened tab is gone; the one that was closed may not be.
      if (wanted && wanted !== url) return void setTimeout(() => page.load(wanted));
      setTrouble(tabId, { kind: 'failed', url, code }, () => {
        clearTrouble(tabId);
        view.reload();
      });
      patch({ loading: false });
    }),
    view.on('crashed', () => {
      giveUpReplay();
      setTrouble(tabId, { kind: 'crashed' }, () => {
        clearTrouble(tabId);
        patch({ crashed: false });
      });
      patch({ crashed: true, loading: false });
    }),
    view.on('show-wish', () => store.dispatch((state) => selectTab(dockOf(state), tabId))),
    view.on('close-wish', () => closeTabOfPage(store, tabId)),
    view.on('fullscreen', (on) => {
      const { fullscreenTabId } = store.getState();
      if (on || fullscreenTabId === tabId) store.dispatch({ fullscreenTabId: on ? tabId : null });
    }),
  ];
  return () => {
    for (const stop of stops) stop();
    watch.stop();
  };
}
