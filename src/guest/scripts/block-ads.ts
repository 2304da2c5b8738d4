/** Refuses what the filter lists name. The address that the user goes to is never refused here. */
import type { FilterOrder, PageScripts } from '../../shared/page-scripts.ts';
import type { Match } from '../modules/ad-rules.ts';
import { filterRequests } from '../request-filter.ts';

declare global {
  /** The rules for all sessions in this window. While new rules load, the previous ones apply. */
  var quibAdRules: { from: string; match: Match | null; users: Set<number> } | undefined;
}

const run: PageScripts['block-ads'] = (order, sparedSites) => {
  if (!order.on) leaveRules(order.id);
  filterRequests(
    order,
    () => {
      void loadRules(order);
      const spared = new Map<string, boolean>();
      const isSpared = (pageUrl: string) => {
        let is = spared.get(pageUrl);
        if (is === undefined) {
          const host = URL.parse(pageUrl)?.hostname ?? '';
          is = sparedSites.some((site) => host === site || host.endsWith(`.${site}`));
          spared.clear();
          spared.set(pageUrl, is);
        }
        return is;
      };
      return (request) => {
        if (sparedSites.length > 0 && isSpared(request.pageUrl)) return undefined;
        return globalThis.quibAdRules?.match?.(request);
      };
    },
    { only: 'parts' },
  );
};
export default run;

async function loadRules({ id, data }: FilterOrder): Promise<void> {
  const last = globalThis.quibAdRules;
  const users = last?.users.add(id) ?? new Set([id]);
  if (last?.from === data) return;
  const rules = { from: data, match: last?.match ?? null, users };
  globalThis.quibAdRules = rules;
  const file = '/ad-rules.js';
  const [{ openRules }, bytes] = await Promise.all([
    import(/* @vite-ignore */ file) as Promise<typeof import('../modules/ad-rules.ts')>,
    fetch(data).then((answer) => answer.bytes()),
  ]);
  if (globalThis.quibAdRules === rules) rules.match = openRules(bytes);
}

function leaveRules(id: number): void {
  const users = globalThis.quibAdRules?.users;
  users?.delete(id);
  if (users?.size === 0) globalThis.quibAdRules = undefined;
}
