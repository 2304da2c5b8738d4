/** Which rows the palette lists, in which order, and what choosing one does. */
import { host } from '#host';
import type { ChromeTab, DockApp } from '../../../shared/records.ts';
import { pageName } from '../../../shared/web-address.ts';
import { isPutAway, isSaved } from '../../state/saved-tab.ts';
import { tabById } from '../../state/store-context.ts';
import { indexOf, oncePer, PageIndex } from '../../state/page-index.ts';

export type OmniAction = 'switch' | 'open-app' | 'reopen' | 'navigate';
/**
 * The id starts with the kind of source, so a tab and an app with equal ids still get different
 * rows. The score already includes the bonus for the source. An app without an open tab has no
 * tabId.
 */
export type OmniResult = {
  id: string;
  title: string;
  url: string;
  source: string;
  action: OmniAction;
  score: number;
  tabId?: string;
  appId?: string;
  icon?: string;
};
export type PastPage = { id: string; url: string; title: string; favicon?: string };
export type Sources = { history?: PastPage[]; recentlyClosed?: PastPage[] };

/** How well a page matches what was typed; -1 if it doesn't. */
export function scoreText(query: string, title: string, url: string): number {
  // An index of one page uses the same rules as the long lists, so scores of apps and tabs can be
  // compared.
  const [match] = new PageIndex([{ title, url }]).matches(query);
  return match?.score ?? -1;
}

/** The first pages whose title or address contains the text. */
export const pagesWith = <Page extends PastPage>(pages: Page[], query: string, limit: number): Page[] =>
  indexOf(pages)
    .matches(query)
    .take(limit)
    .map(({ page }) => page)
    .toArray();

/**
 * Collects matches from apps, tabs, closed tabs and history, in that order. The order matters:
 * each source skips what an earlier one has claimed, so the kind with the larger bonus keeps the
 * row.
 */
export function localOmniResults(
  query: string,
  tabs: ChromeTab[],
  apps: DockApp[],
  { history = [], recentlyClosed = [] }: Sources,
  limit = 6,
): OmniResult[] {
  const best = bestOf(limit);
  // Needed only to tell which tab addresses could come up again among the past pages.
  const past = new Set([...recentlyClosed, ...history].map(({ url }) => url));
  /** Addresses of visited pages and closed tabs that are already listed. */
  const listed = new Set<string>();
  // Ids of tabs that already have their row, or that belong to an app's row.
  const represented = new Set<string>();
  for (const app of apps) {
    // The app's selected tab wins; without one, its first tab in tab order stands for it.
    const tab = tabById(tabs, app.selectedTabId) ?? firstTabs(tabs).get(app.id);
    // An empty address falls through to the next choice too, which ?? would not allow.
    const url = tab?.url || app.startUrl || app.scope;
    if (!url) continue;
    // Done before the app is scored, so the tab gets no row of its own even if the app doesn't
    // match.
    if (tab) represented.add(tab.id);
    const title = app.title || pageName({ title: tab?.title ?? '', url });
    const score = scoreText(query, title, url);
    if (score < 0) continue;
    listed.add(url);
    // The bonus mostly orders equal matches, but can lift one over a close step: an app matched by
    // the start of its address gets 760 + 100 = 860, above a visited page whose title starts with
    // the text at 850.
    best.offer(score + 100, title, `app:${app.id}`, () => ({
      appId: app.id,
      tabId: tab?.id,
      url,
      icon: app.icon,
      source: 'Dock app',
      action: tab ? 'switch' : 'open-app',
    }));
  }
  // Page titles come before saved names. A tab that matches by both is taken at its first match,
  // with that score.
  for (const { page: tab, score } of [...indexOf(tabs).matches(query), ...indexOf(savedNames(tabs)).matches(query)]) {
    if (represented.has(tab.id)) continue;
    represented.add(tab.id);
    if (past.has(tab.url)) listed.add(tab.url);
    const isAway = isPutAway(tab); // hundreds of bookmarks must not hide what is open
    best.offer(score + (isAway ? 30 : 50), pageName(tab), `tab:${tab.id}`, () => ({
      tabId: tab.id,
      url: tab.url,
      icon: tab.favicon,
      source: isAway ? 'Saved page' : 'Open tab',
      action: 'switch',
    }));
  }
  const addPast = (pages: PastPage[], kind: string, source: string, action: OmniAction, bonus: number) => {
    for (const { page, score } of new PageIndex(pages).matches(query)) {
      if (listed.has(page.url)) continue;
      // Added even if the page doesn't make the list, so an address in both sources counts as
      // recently closed and not again as history.
      listed.add(page.url);
      best.offer(score + bonus, pageName(page), `${kind}:${page.id}`, () => ({
        url: page.url,
        icon: page.favicon,
        source,
        action,
      }));
    }
  };
  addPast(recentlyClosed, 'closed', 'Recently closed', 'reopen', 20);
  addPast(history, 'history', 'History', 'navigate', 0);
  return best.results;
}

/** Bookmarks that are open, by the name that the user gave them: their tabs show the page's title. */
const savedNames = oncePer((tabs: ChromeTab[]) =>
  tabs.flatMap((tab) => {
    // A saved name equal to the page's title would only match twice. The copy keeps the tab's id,
    // by which the second match is dropped.
    const { savedTitle: title } = tab;
    return isSaved(tab) && title && title !== tab.title ? { ...tab, title } : [];
  }),
);
/**
 * A Map keeps the last entry for a key, so the reversed order leaves the first tab of each app.
 */
const firstTabs = oncePer((tabs: ChromeTab[]) => new Map(tabs.toReversed().map((tab) => [tab.app, tab])));

type Ranked = Pick<OmniResult, 'score' | 'title' | 'id'>;
const titles = new Intl.Collator();
/**
 * Negative if a goes first. The id settles equal titles, so that rows don't swap places between
 * searches.
 */
const byScore = (a: Ranked, b: Ranked) =>
  b.score - a.score || titles.compare(a.title, b.title) || titles.compare(a.id, b.id);

/** Keeps the best few of many, in order, and creates results only for those that make the list. */
function bestOf(limit: number) {
  // Sorted best first and no longer than the limit between calls. It is changed in place, so the
  // caller may read it at the end.
  const results: OmniResult[] = [];
  return {
    results,
    offer(score: number, title: string, id: string, rest: () => Omit<OmniResult, keyof Ranked>) {
      const last = results.at(-1);
      // A full list turns away what isn't better than its last entry. The plain score check comes
      // first and spares most title comparisons.
      if (
        limit <= 0 ||
        (results.length >= limit && last && (score < last.score || byScore({ score, title, id }, last) >= 0))
      )
        return;
      const result = { score, title, id, ...rest() };
      // The first entry that the new one beats marks its place; if there is none, it goes to the
      // end. The worst is then dropped if the list has grown too long.
      const at = results.findIndex((other) => byScore(result, other) < 0);
      results.splice(at < 0 ? results.length : at, 0, result);
      if (results.length > limit) results.pop();
    },
  };
}

export type Disposition = 'current' | 'foreground' | 'background';
export type ActivationTarget = { kind: 'command' | 'remote' | 'fallback' } | { kind: 'local'; action: OmniAction };
export type Activation =
  'run-command' | 'switch-existing' | 'open-new-background' | 'open-new-foreground' | 'navigate-current';

export function cmdKOpenDisposition({
  metaKey,
  ctrlKey,
  altKey,
  button,
}: {
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  button?: number;
}): Disposition {
  // Command or Control wins over Alt. Key events have no button, so an Alt click falls through to
  // the current tab.
  if (metaKey || ctrlKey || button === 1) return 'background';
  return altKey && button === undefined ? 'foreground' : 'current';
}

export function moveCmdKSelection(current: number, count: number, direction: 1 | -1): number {
  if (count <= 0) return -1;
  // Without a valid row, the start is chosen so that one step lands on an end: down gives -1 + 1 =
  // 0, up with three rows gives (0 - 1 + 3) % 3 = 2. Adding the count keeps the remainder from
  // being negative.
  const from = current >= 0 && current < count ? current : direction === 1 ? -1 : 0;
  return (from + direction + count) % count;
}

export function cmdKActivation(
  target: ActivationTarget,
  disposition: Disposition,
  hasInPlaceNavigation: boolean,
): Activation {
  if (target.kind === 'command') return 'run-command';
  // The disposition is ignored here: what is already open is shown, not opened a second time.
  if (target.kind === 'local' && (target.action === 'switch' || target.action === 'open-app')) return 'switch-existing';
  // A reopened tab never replaces the current page, so "current" also means a new foreground tab.
  if (target.kind === 'local' && target.action === 'reopen')
    return disposition === 'background' ? 'open-new-background' : 'open-new-foreground';
  if (disposition === 'background') return 'open-new-background';
  return disposition === 'foreground' || !hasInPlaceNavigation ? 'open-new-foreground' : 'navigate-current';
}

export function cmdKActionLabel(target: ActivationTarget): string {
  // Comes first because a phone has no keys to name, so commands get the short text too.
  if (host.phone) return `Tap to ${target.kind === 'local' && target.action === 'reopen' ? 'reopen' : 'open'}`;
  if (target.kind === 'command') return 'Press Enter to run command';
  if (target.kind === 'local' && target.action === 'switch') return 'Press Enter to switch to the existing tab';
  if (target.kind === 'local' && target.action === 'open-app') return 'Press Enter to open the Dock app';
  if (target.kind === 'local' && target.action === 'reopen') return 'Press Enter to reopen in a new tab';
  return 'Press Enter to open here; press Command or Control plus Enter to open in a background tab; press Alt plus Enter to open in a foreground tab';
}
