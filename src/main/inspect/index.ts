/** The chrome page reports what can be inspected, and its inspector asks its questions through the same window. */
import { type Capability, perShell, perWindow, type ShellWindowContext, tell } from '../shell/index.ts';
import { answersFor } from './from-apps.ts';
import { InspectHost } from './host.ts';

export { lastSnapshot, type PageSnapshot, slowSnapshot } from './snapshots.ts';

type Tab = Record<string, unknown>;
type Watch = { users: number; stop(): void };

const hosts = perShell((shell) => new InspectHost(shell));
const knownTabs = perWindow(() => new Map<unknown, Tab>());
const watches = perWindow(() => new Map<string, Watch>());

export const inspect: Capability = {
  name: 'inspector',
  start(shell) {
    const { engine } = shell.platform;
    const host = hosts.of(shell);
    const ends = [engine.on('died', () => host.engineDied()), engine.on('restarted', () => host.engineBack())];
    return () => {
      for (const end of ends) end();
      host.engineDied();
    };
  },
  calls: answersFor((shell) => hosts.of(shell)),
  routes: {
    'vantle:inspect:set-source': (context, snapshot) => {
      const host = hosts.of(context.shell);
      host.setSource(context.shellContentsId, { ...snapshot, tabs: allTabs(context, snapshot.tabs) });
      return host.isWatched ? null : { unwatched: true };
    },
    'vantle:inspect:invoke': (context, { channel, payload }) =>
      hosts.of(context.shell).dispatch(String(channel), payload, context.shellContentsId),
    'vantle:inspect:watch': (context, { event }) => {
      const target = targetOf(event);
      const watching = watches.of(context);
      const known = watching.get(target);
      if (known) known.users++;
      else if (target) {
        const stop = hosts
          .of(context.shell)
          .watch(target, context.shellContentsId, (name, data) =>
            tell(context.win, 'vantle:inspect:event', { event: name, data }),
          );
        watching.set(target, { users: 1, stop });
      }
      return null;
    },
    'vantle:inspect:unwatch': (context, { event }) => {
      const target = targetOf(event);
      const watch = watches.of(context).get(target);
      if (watch && --watch.users === 0) {
        watches.of(context).delete(target);
        watch.stop();
      }
      return null;
    },
  },
  /** After the window's own page reloads, the new one does not know what the old one was watching. */
  windowOpened(context) {
    context.win.contents.on('committed', ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) stopWatching(context);
    });
  },
  windowClosed(context) {
    stopWatching(context);
    hosts.of(context.shell).setSource(context.shellContentsId, null);
  },
};

function stopWatching(context: ShellWindowContext): void {
  for (const { stop } of watches.of(context).values()) stop();
  watches.of(context).clear();
}

/** All tabs that the page lists. A tab it has described before is sent as an id only. */
function allTabs(context: ShellWindowContext, tabs: unknown): Tab[] {
  const sent = Array.isArray(tabs) ? (tabs as (string | Tab)[]) : [];
  const known = knownTabs.of(context);
  for (const tab of sent) if (typeof tab !== 'string') known.set(tab.tabId, tab);
  const all = sent.map((tab) => (typeof tab === 'string' ? known.get(tab) : tab)).filter((tab) => tab !== undefined);
  if (known.size > sent.length) knownTabs.set(context, new Map(all.map((tab) => [tab.tabId, tab])));
  return all;
}

const targetOf = (event: unknown): string => /:([^:]*)$/.exec(String(event))?.[1] ?? '';
