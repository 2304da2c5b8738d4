/** What happens in a tab's page, told to the store, the history and the tab's neighbours. */
import { ABORTED, REFUSED } from '../../shared/load-failure.ts';
import { shownHost } from '../../shared/shown-host.ts';
import { pastOf, storedStacks } from '../../shared/past.ts';
import type { ChromeTab, Toast } from '../../shared/records.ts';
import { addTab, dockOf, selectTab } from '../state/app-model.ts';
import { isOwnLink } from '../state/own-links.ts';
import { settings } from '../state/boot-record.ts';
import type { BrowsingHistoryStore } from '../state/browsing-history.ts';
import { closeTabOfPage } from '../state/closed-tabs.ts';
import type { ChromeStore } from '../state/store.ts';
import { tabById } from '../state/store-context.ts';
import { upsertToast } from '../state/toast-model.ts';
import { siteHasOpened } from '../ui/app-tile.ts';
import type { GuestViewEvents } from './guest-view.ts';
import { decideNav, type NavPolicyState, newNavPolicyState } from './navigation-policy.ts';
import { pdfResponses } from './pdf.ts';
import {
  clearTrouble,
  mayResend,
  mayWantSignIn,
  reached,
  setTrouble,
  type Trouble,
  troubleOf,
} from './page-trouble.ts';
import type { TabPage } from './tab-page.ts';
import { assess } from './threat-warnings.ts';
import { watchPage } from './watch-page.ts';

const KNOWS_NO_HTTPS = -107;

/**
 * Some servers refuse a page to those who don't come from another one of theirs. Requested again by the refusal itself, it comes from there.
 * Resolves to whether that was necessary.
 */
const ASK_AS_LINK = `(() => {
  const isRefused = [403, 404].includes(performance.getEntriesByType('navigation')[0]?.responseStatus);
  if (isRefused) location.replace(location.href.replace(/#.*/, ''));
  return isRefused;
})()`;

const pathOf = (url: string) => url.replace(/#.*/, '');

type Host = {
  store: ChromeStore;
  history: BrowsingHistoryStore;
  stoppedLoading(tabId: string): void;
};

/** Returns a function that stops following. */
export function followPage(page: TabPage, { store, history, stoppedLoading }: Host): () => void {
  const { tabId, view } = page;
  const patch = (fields: Partial<ChromeTab>) => store.dispatch({ tabPatch: { id: tabId, patch: fields } });
  const tab = () => tabById(store.getState().tabs, tabId);
  const watch = watchPage(tabId, view, history);
  /** The tab's address, if the tab had come to it by a link on the same site before it slept. */
  let followed = isOwnLink(tabId, tab()?.url ?? '', 'same') ? tab()?.url : null;
  let policy: NavPolicyState | undefined;

  const way = () => {
    const { canGoBack, canGoForward, stacks } = view;
    return { canGoBack, canGoForward, ...storedStacks(stacks) };
  };

  const arrived = ({ url, inPage, mainFrame, remembered }: GuestViewEvents['navigate'][0]) => {
    if (mainFrame) clearTrouble(tabId);
    if (mainFrame && !inPage) reached(url);
    const here = tab();
    const app = store.getState().apps.find(({ id }) => id === here?.app);
    policy ??= newNavPolicyState(here?.url ?? url);
    const decision = decideNav({ app, url, now: Date.now(), state: policy, mainFrame });
    if (decision.kind === 'ignore') return;
    if (decision.kind === 'spawn-and-restore') {
      page.pendingRestore = null;
      store.dispatch((state) => addTab(dockOf(state), decision.url, { after: tabId }));
      view.undo(decision.restore);
      return;
    }
    history.recordTabNavigation(tabId, pastOf(url, view.stacks));
    if (inPage) watch.moved();
    if (remembered && !inPage) page.pendingRestore = history.tabPlace(tabId, url);
    else if (!inPage && page.pendingRestore?.url !== url) {
      const scroll = history.tabPlace(tabId, url)?.scroll;
      page.pendingRestore = scroll ? { url, scroll, isEngines: true } : null;
    }
    const isNew = !inPage && url !== here?.url; // a new page has yet to report its title
    history.recordNavigation({ url, title: isNew ? undefined : here?.title });
    // A page that gives itself another address can be loaded from there.
    const isResponse = inPage ? here?.posted && pathOf(url) === pathOf(here.url) : view.posted;
    // `cachedUrl` and `goingTo` are no longer needed. If kept, they would return the tab to an old page when it wakes up.
    patch({
      url,
      ...way(),
      posted: isResponse ? true : undefined,
      cachedUrl: undefined,
      goingTo: page.target ?? undefined,
      ...(isNew && { title: '' }),
      ...(isNew && URL.parse(url)?.host !== URL.parse(here?.url ?? '')?.host && { favicon: undefined }),
    });
  };

  const stopped = async () => {
    const { failedUrl, pendingRestore } = page;
    const { url } = view;
    page.failedUrl = null;
    if (!failedUrl) page.pendingRestore = null; // otherwise, it is for the next try
    patch({
      loading: false,
      canGoBack: view.canGoBack,
      canGoForward: view.canGoForward,
      goingTo: failedUrl ?? page.target ?? undefined,
      ...(url && !failedUrl && { url }),
    });
    stoppedLoading(tabId);
    if (failedUrl) return;
    const wanted = tab()?.url;
    if (!url && wanted) {
      return setTrouble(tabId, { kind: 'stopped', url: wanted }, () => {
        clearTrouble(tabId);
        page.load(wanted);
      });
    }
    const isFollowed = url === followed;
    followed = null;
    if (isFollowed && (await view.run(ASK_AS_LINK).catch(() => false))) return;
    if (pendingRestore?.url === url) await page.restore(pendingRestore);
    watch.restart();
  };

  /**
   * Tells the user that a form was not sent. The engine silently refuses to send a form from a secure page to an insecure address. If our
   * own filter blocked the address, its warning says so.
   */
  const refused = (url: string) => {
    if (!url.startsWith('http:') || !view.url.startsWith('https:') || assess(url)) return;
    const meta = `${shownHost(new URL(url).host)} would receive it unencrypted, and others on the network could read it.`;
    const toast: Toast = { id: 'form-refused', kind: 'info', title: 'The form was not sent', meta, lifetime: 'auto' };
    store.dispatch(({ toasts }) => ({ toasts: upsertToast(toasts, toast) }));
  };

  const rename = (own: string) => {
    if (troubleOf(tabId)?.kind === 'answered') return; // the blank page below has no title
    const title = own || pdfResponses.fileName(view.id); // PDFs report no title
    history.updateTitle(view.url || (tab()?.url ?? ''), title);
    patch({ title });
  };

  const show = () => store.dispatch((state) => selectTab(dockOf(state), tabId));

  const stops = [
    view.on('start-loading', () => patch({ loading: true })),
    view.on('navigate', arrived),
    view.on('past', () => patch(way())),
    view.on('title', rename),
    pdfResponses.subscribe(() => {
      const name = pdfResponses.fileName(view.id); // first from the address, then from the server
      if (name && !view.title && tab()?.title !== name) rename('');
    }),
    view.on('favicons', ([favicon]) => {
      patch({ favicon });
      siteHasOpened(view.url);
    }),
    view.on('stop-loading', () => void stopped()),
    view.on('load-failed', ({ code, url, mainFrame }) => {
      if (!mainFrame || code === ABORTED) return;
      if (code === REFUSED) return refused(url);
      page.failedUrl = url;
      const openPlain = () => page.load(url.replace(/^https/, 'http'));
      const signIn = () => store.dispatch((state) => addTab(dockOf(state), settings().networkCheck));
      const trouble: Trouble = {
        kind: 'failed',
        url,
        code,
        ...(code === KNOWS_NO_HTTPS && { openPlain }),
        ...(mayWantSignIn(url, code) && { signIn }),
      };
      setTrouble(tabId, trouble, async () => {
        if (await mayResend(view, trouble)) view.reload();
      });
      patch({ loading: false });
    }),
    view.on('crashed', () => {
      page.pendingRestore = null;
      setTrouble(tabId, { kind: 'crashed' }, () => {
        clearTrouble(tabId);
        patch({ crashed: false });
      });
      patch({ crashed: true, loading: false });
    }),
    view.on('show-wish', show),
    view.on('close-wish', async () => {
      if (await page.mayEnd(show)) closeTabOfPage(store, tabId);
    }),
    view.on('found', (any) => {
      const findsNothing = any ? null : tabId;
      if (store.getState().ui.findsNothing !== findsNothing) store.dispatch({ ui: { findsNothing } });
    }),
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
