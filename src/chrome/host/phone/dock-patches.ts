/**
 * Converts the app's lists of tabs, apps, and groups into those of the frame's store, with the number of notifications waiting for each.
 */
import type { ChromeTab, DockApp, TabGroup } from '../../../shared/records.ts';
import type { NativeDockRecord, NativePendingPush, NativeTabRecord } from './native.ts';

export const isDockApp = ({ type }: NativeDockRecord): boolean => type === 'app' || type === 'pwa';
export const isGroup = ({ type }: NativeDockRecord): boolean => type === 'group';
/**
 * An entry without an order counts as 0. Sorting is stable, so entries with equal orders stay as
 * the app listed them.
 */
const byOrder = (a: NativeDockRecord, b: NativeDockRecord) => (a.order ?? 0) - (b.order ?? 0);
/**
 * The app may send an ID as a number or as text, so both are brought to one form before they are
 * compared: 7 and '7' match. Anything else becomes an empty string, which stands for no ID.
 */
const asText = (id: unknown): string => (typeof id === 'string' || typeof id === 'number' ? String(id) : '');

/**
 * Filtering comes first and creates a new array, so the sorting leaves the caller's list
 * untouched.
 */
export function appsPatch(records: NativeDockRecord[]): { apps: DockApp[]; activeAppId: string | null } {
  const apps = records
    .filter(isDockApp)
    .sort(byOrder)
    .map(
      ({ appId, title, icon, order, pinned, selectedTabId, startUrl, scope, badge }): DockApp => ({
        id: appId,
        type: 'pwa',
        title: title || '',
        icon,
        order: order ?? 0,
        pinned: Boolean(pinned),
        selectedTabId: selectedTabId || null,
        ...(startUrl && { startUrl }),
        ...(scope && { scope }),
        ...((badge ?? 0) > 0 && { badge }),
      }),
    );
  // The active app is simply the first in dock order, or null if there are no apps.
  return { apps, activeAppId: apps[0]?.id ?? null };
}

export function groupsPatch(records: NativeDockRecord[]): { groups: TabGroup[] } {
  const groups = records
    .filter(isGroup)
    .sort(byOrder)
    .map(({ appId, title, icon, color, order, chatConversationId, chatConversationTitle }): TabGroup => {
      // Both values are typed as unknown, so they are checked and shortened here. One that comes
      // back undefined leaves its key out of the group entirely.
      const [conversation, name] = [
        boundedChatMetadata(chatConversationId, 160),
        boundedChatMetadata(chatConversationTitle, 120),
      ];
      return {
        id: appId,
        title: title || '',
        icon,
        color,
        order: order ?? 0,
        ...(conversation && { chatConversationId: conversation }),
        ...(name && { chatConversationTitle: name }),
      };
    });
  return { groups };
}

/** The text without marks that could reverse the text around it, cut to `max`; undefined if nothing is left. */
export function boundedChatMetadata(value: unknown, max: number): string | undefined {
  if (typeof value !== 'string') return undefined;
  // The marks go first, so that spaces they were hiding at the ends get trimmed, and the cut comes
  // last, so that only remaining characters count towards `max`: with a limit of 3, ' Plans'
  // becomes 'Pla'.
  const clean = value
    .replace(/[\u0000-\u001f\u007f\u202a-\u202e]/g, '')
    .trim()
    .slice(0, max);
  return clean || undefined;
}

/**
 * A tab names its owner in a single field, whether that is an app or a group. The dock records
 * decide which of the two it is; an owner found in neither leaves both null.
 */
export function tabsPatch(
  tabs: NativeTabRecord[],
  records: NativeDockRecord[],
): { tabs: ChromeTab[]; activeTabId: string | null } {
  const apps = new Set(records.filter(isDockApp).map(({ appId }) => appId));
  const groups = new Set(records.filter(isGroup).map(({ appId }) => appId));
  const active = tabs.find((tab) => tab.active);
  return {
    activeTabId: active ? asText(active.id) : null,
    tabs: tabs.map(({ id, app, url, title, favicon, canGoBack, canGoForward, badge }): ChromeTab => {
      const owner = asText(app);
      return {
        id: asText(id),
        app: apps.has(owner) ? owner : null,
        group: groups.has(owner) ? owner : null,
        url,
        title: title || '',
        loading: false,
        favicon,
        canGoBack: Boolean(canGoBack),
        canGoForward: Boolean(canGoForward),
        hibernated: false,
        crashed: false,
        ...((badge ?? 0) > 0 && { badge }),
      };
    }),
  };
}

type Place = { host: string; path: string };
/**
 * Stands for an address that can't be parsed. Its empty host makes `scoreOf` return 0, so two
 * unreadable addresses don't match each other.
 */
const NOWHERE: Place = { host: '', path: '' };

function placeOf(address: string): Place {
  const url = URL.parse(address);
  if (!url) return NOWHERE;
  // The closing slash makes '/docs' equal to '/docs/' and keeps '/doc' from passing as a parent of
  // '/docs'. The query and fragment play no part.
  return { host: url.host.toLowerCase().replace(/^www\./, ''), path: url.pathname.replace(/\/?$/, '/') };
}

/** How well a tab matches a notification's page: 3 for the same page, 2 for one above or below it, 1 for another one on the site. */
export const matchScore = (tabUrl: string, pushUrl: string): number => scoreOf(placeOf(tabUrl), placeOf(pushUrl));

function scoreOf(tab: Place, push: Place): number {
  if (!push.host || tab.host !== push.host) return 0;
  if (tab.path === push.path) return 3;
  // A push for '/a/b' scores 2 against a tab at '/a' and 1 against one at '/a/c'.
  return tab.path.startsWith(push.path) || push.path.startsWith(tab.path) ? 2 : 1;
}

/**
 * Counts by tab ID and by owner ID, where an owner can also be a group. `clear` holds the IDs of
 * notifications that count as seen and are in neither map.
 */
export type PushAttribution = { tabs: Map<string, number>; apps: Map<string, number>; clear: string[] };

/** Which tab and app each notification belongs to. Those for the visible page count as seen. */
export function attributePushes(pushes: NativePendingPush[], tabs: NativeTabRecord[]): PushAttribution {
  const found: PushAttribution = { tabs: new Map(), apps: new Map(), clear: [] };
  if (pushes.length === 0) return found;
  const active = tabs.find((tab) => tab.active);
  // Addresses are parsed once per tab here rather than again for every notification.
  const placed = tabs.map((tab) => ({ tab, owner: asText(tab.app), place: placeOf(tab.url) }));
  for (const { id, projectId = '', url } of pushes) {
    const target = placeOf(url);
    // A notification that names a project can only go to that project's tabs, even if another tab
    // shows the very page.
    const candidates = projectId ? placed.filter(({ owner }) => owner === projectId) : placed;
    let pick: (typeof placed)[number] | undefined;
    let best = 0;
    for (const candidate of candidates) {
      const score = scoreOf(candidate.place, target);
      // On equal scores the active tab wins, otherwise the earliest in the list. A score of 0
      // never picks a tab.
      if (score > best || (score > 0 && score === best && candidate.tab === active && pick?.tab !== active)) {
        pick = candidate;
        best = score;
      }
    }
    // If no address matches, a project's notification still goes to its active tab, or else to its
    // first one.
    if (!pick && projectId) pick = candidates.find(({ tab }) => tab === active) ?? candidates[0];
    if (pick && pick.tab === active) {
      found.clear.push(id);
      continue;
    }
    // With no tab to pick, the project itself still gets the count. A picked tab without an owner
    // gives an empty string, so only the tab is counted.
    const app = pick ? pick.owner : projectId;
    if (pick) count(found.tabs, asText(pick.tab.id));
    if (app) count(found.apps, app);
  }
  return found;
}

const count = (counts: Map<string, number>, id: string) => void counts.set(id, (counts.get(id) ?? 0) + 1);
