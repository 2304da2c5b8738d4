/** Which rows the palette lists, in which order, and what choosing one does. */
import type { ChromeTab, DockApp } from '../../../shared/records.ts';

export type OmniAction = 'switch' | 'open-app' | 'reopen' | 'navigate';
export type OmniResult = {
  id: string; title: string; url: string; source: string; action: OmniAction; score: number;
  tabId?: string; appId?: string; icon?: string;
};
export type PastPage = { id: string; url: string; title: string; favicon?: string };
export type Sources = { history?: PastPage[]; recentlyClosed?: PastPage[] };

/** -1 for no match; the query must already be trimmed and in lower case for the inner loop to be quick. */
export function scoreText(query: string, title: string, url: string): number {
  const wanted = query.trim().toLowerCase();
  return wanted ? scoreWanted(wanted, title, url) : 0;
}

function scoreWanted(wanted: string, title: string, url: string): number {
  const name = title.trim().toLowerCase();
  const address = url.toLowerCase();
  const at = name.indexOf(wanted);
  if (at === 0) return name.length === wanted.length ? 1000 : 850;
  if (address.startsWith(wanted) || address.startsWith(`https://${wanted}`)) return 760;
  if (at > 0) return beginsWord(name, wanted, at) ? 650 : 520;
  return address.includes(wanted) ? 400 : -1;
}

function beginsWord(name: string, wanted: string, first: number): boolean {
  if (/\s/.test(wanted)) return false;
  for (let at = first; at >= 0; at = name.indexOf(wanted, at + 1)) if (/\s/.test(name.charAt(at - 1))) return true;
  return false;
}

export function localOmniResults(query: string, tabs: ChromeTab[], apps: DockApp[], { history = [], recentlyClosed = [] }: Sources, limit = 6): OmniResult[] {
  const found: OmniResult[] = [];
  const wanted = query.trim().toLowerCase();
  const score = (title: string, url: string) => (wanted ? scoreWanted(wanted, title, url) : 0);
  const add = (bonus: number, scored: string, result: Omit<OmniResult, 'score'>) => {
    const points = score(scored, result.url);
    if (points >= 0) found.push({ ...result, score: points + bonus });
  };

  const represented = new Set<string>();
  for (const app of apps) {
    const tab = tabs.find(({ id }) => id === app.selectedTabId) ?? tabs.find((other) => other.app === app.id);
    const url = tab?.url || app.startUrl || app.scope;
    if (!url) continue;
    if (tab) represented.add(tab.id);
    const title = app.title || tab?.title || url;
    add(100, title, { id: `app:${app.id}`, appId: app.id, tabId: tab?.id, title, url, icon: app.icon, source: 'Dock app', action: tab ? 'switch' : 'open-app' });
  }
  for (const tab of tabs) {
    if (represented.has(tab.id)) continue;
    const title = tab.title || tab.url;
    add(50, title, { id: `tab:${tab.id}`, tabId: tab.id, title, url: tab.url, icon: tab.favicon, source: 'Open tab', action: 'switch' });
  }
  const listed = new Set(found.map((result) => result.url));
  const addPast = (pages: PastPage[], kind: string, source: string, action: OmniAction, bonus: number) => {
    for (const { id, url, title, favicon } of pages) {
      if (listed.has(url)) continue;
      const before = found.length;
      add(bonus, title, { id: `${kind}:${id}`, title: title || url, url, icon: favicon, source, action });
      if (found.length > before) listed.add(url);
    }
  };
  addPast(recentlyClosed, 'closed', 'Recently closed', 'reopen', 20);
  addPast(history, 'history', 'History', 'navigate', 0);
  return best(found, Math.max(0, limit));
}

const byScore = (a: OmniResult, b: OmniResult) => b.score - a.score || a.title.localeCompare(b.title) || a.id.localeCompare(b.id);

/** Comparing titles is dear, so what scores too low for the list is dropped first. */
function best(found: OmniResult[], limit: number): OmniResult[] {
  if (found.length <= limit) return found.sort(byScore);
  const cut = found.map((result) => result.score).sort((a, b) => b - a)[limit - 1] ?? Infinity;
  return found.filter((result) => result.score >= cut).sort(byScore).slice(0, limit);
}

export type Disposition = 'current' | 'foreground' | 'background';
export type ActivationTarget = { kind: 'command' | 'remote' | 'fallback' } | { kind: 'local'; action: OmniAction };
export type Activation = 'run-command' | 'switch-existing' | 'open-new-background' | 'open-new-foreground' | 'navigate-current';

export function cmdKOpenDisposition({ metaKey, ctrlKey, altKey, button }: { metaKey: boolean; ctrlKey: boolean; altKey: boolean; button?: number }): Disposition {
  if (metaKey || ctrlKey || button === 1) return 'background';
  return altKey && button === undefined ? 'foreground' : 'current';
}

export function moveCmdKSelection(current: number, count: number, direction: 1 | -1): number {
  if (count <= 0) return -1;
  const from = current >= 0 && current < count ? current : direction === 1 ? -1 : 0;
  return (from + direction + count) % count;
}

export function cmdKActivation(target: ActivationTarget, disposition: Disposition, hasInPlaceNavigation: boolean): Activation {
  if (target.kind === 'command') return 'run-command';
  if (target.kind === 'local' && (target.action === 'switch' || target.action === 'open-app')) return 'switch-existing';
  if (target.kind === 'local' && target.action === 'reopen') return disposition === 'background' ? 'open-new-background' : 'open-new-foreground';
  if (disposition === 'background') return 'open-new-background';
  return disposition === 'foreground' || !hasInPlaceNavigation ? 'open-new-foreground' : 'navigate-current';
}

export function cmdKActionLabel(target: ActivationTarget): string {
  if (target.kind === 'command') return 'Press Enter to run command';
  if (target.kind === 'local' && target.action === 'switch') return 'Press Enter to switch to the existing tab';
  if (target.kind === 'local' && target.action === 'open-app') return 'Press Enter to open the Dock app';
  if (target.kind === 'local' && target.action === 'reopen') return 'Press Enter to reopen in a new tab';
  return 'Press Enter to open here; press Command or Control plus Enter to open in a background tab; press Alt plus Enter to open in a foreground tab';
}
