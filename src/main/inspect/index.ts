/** The chrome page tells what can be inspected, and its inspector asks and watches through the same window. */
import { type Capability, perShell, perWindow, type ShellWindowContext, tell } from '../shell/index.ts';

/** Looks into tabs for developers' tools. Whoever can do so is set here as it starts; without one nothing is watched. */
export type InspectHost = {
  /** What a window of the default identity shows now; null when it has closed. */
  setSource(pageId: number, snapshot: Record<string, unknown> | null): void;
  dispatch(channel: string, payload: unknown): unknown;
  watch(targetId: string, emit: (event: string, data: unknown) => void): () => void;
};
export const inspectHost = perShell<InspectHost | null>(() => null);

type Tab = Record<string, unknown>;
type Watch = { users: number; stop(): void };

const knownTabs = perWindow(() => new Map<unknown, Tab>());
const watches = perWindow(() => new Map<string, Watch>());

export const inspect: Capability = {
  name: 'inspector',
  routes: {
    'vantle:inspect:set-source': (context, snapshot) => {
      const host = inspectHost.of(context.shell);
      if (context.isRestrictedIdentity || !host) return { unwatched: true };
      host.setSource(context.shellContentsId, { apps: [], ...snapshot, tabs: allTabs(context, snapshot.tabs) });
      return null;
    },
    'vantle:inspect:invoke': ({ shell }, { channel, payload }) =>
      inspectHost.of(shell)?.dispatch(String(channel), payload ?? {}) ?? null,
    'vantle:inspect:watch': (context, { event }) => {
      const target = targetOf(event);
      const watching = watches.of(context);
      const known = watching.get(target);
      if (known) known.users++;
      else if (target) {
        const stop = inspectHost
          .of(context.shell)
          ?.watch(target, (name, data) => tell(context.win, 'vantle:inspect:event', { event: name, data }));
        if (stop) watching.set(target, { users: 1, stop });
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
  windowClosed(context) {
    for (const { stop } of watches.of(context).values()) stop();
    inspectHost.of(context.shell)?.setSource(context.shellContentsId, null);
  },
};

/** A tab that the page told before goes by its id alone. */
function allTabs(context: ShellWindowContext, tabs: unknown): Tab[] {
  const sent = Array.isArray(tabs) ? (tabs as (string | Tab)[]) : [];
  const known = knownTabs.of(context);
  for (const tab of sent) if (typeof tab !== 'string') known.set(tab.tabId, tab);
  const all = sent.map((tab) => (typeof tab === 'string' ? known.get(tab) : tab)).filter((tab) => tab !== undefined);
  if (known.size > sent.length) knownTabs.set(context, new Map(all.map((tab) => [tab.tabId, tab])));
  return all;
}

const targetOf = (event: unknown): string => /:([^:]*)$/.exec(String(event))?.[1] ?? '';
