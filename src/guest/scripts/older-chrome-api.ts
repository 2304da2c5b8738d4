/** Makes `browser` of the table in `older-chrome-api.ts`, for pages of hosts that speak its channels. */
import { OLDER_CHROME_API, type OlderChromeApi, type SidebarTab } from '../../shared/older-chrome-api.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { lay } from '../laid.ts';

const run: PageScripts['older-chrome-api'] = (place) =>
  lay(place, (host) => {
    let tabs: SidebarTab[] = [];
    // Keeps the latest list, so that `__state` can answer at once without asking the host.
    host.on(OLDER_CHROME_API.onTabs.channel, (news) => {
      tabs = news as SidebarTab[];
    });
    const members = Object.entries(OLDER_CHROME_API).map(([name, entry]) => [name, member(host, entry)]);
    const api = {
      ...Object.fromEntries(members),
      // Before the first list arrives, this gives no tabs and a null `activeId`.
      __state: () => ({ tabs, activeId: tabs.find(({ active }) => active === true)?.id ?? null }),
    } as OlderChromeApi;
    // The property is neither writable nor configurable by default, so later scripts can't replace
    // `browser`, and freezing does the same for its members.
    Object.defineProperty(window, 'browser', { value: Object.freeze(api), enumerable: true });
  });
export default run;

function member(host: PageHost, entry: (typeof OLDER_CHROME_API)[keyof typeof OLDER_CHROME_API]) {
  const { channel } = entry;
  if (entry.kind === 'listener')
    return (callback: (news: unknown) => void) => {
      const tell = (news: unknown) => callback(entry.read(news));
      host.on(channel, tell);
      // Subscribed first, then asked: the callback also gets the present state, not only the next
      // change. A null answer is dropped.
      if (entry.ask)
        host.invoke(entry.ask).then(
          (answer) => answer != null && tell(answer),
          () => {}, // updates arrive anyway
        );
    };
  const record = entry.record as ((...given: unknown[]) => unknown) | undefined;
  // However many arguments are given, the host gets one record made from them, or nothing if the
  // entry has no `record`.
  const words = (given: unknown[]) => (record ? [record(...given)] : []);
  return entry.kind === 'message'
    ? (...given: unknown[]) => host.send(channel, ...words(given))
    : (...given: unknown[]) => host.invoke(channel, ...words(given));
}
