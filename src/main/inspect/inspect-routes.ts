/** The chrome page tells what can be inspected, and its inspector asks and watches through the same window. */
import type { BRIDGE_ROUTES, BridgeRoute, RouteAnswer } from '../../shared/bridge/bridge-port-protocol.ts';
import type { Received } from '../../shared/bridge/declared.ts';
import type { InspectHost, ShellWindowContext } from '../shell/context.ts';
import { registerWindowInvokeHandler } from '../shell/invoke-router.ts';

type Watch = { users: number; stop(): void };

export function serveInspector({
  shell,
  win,
  shellContentsId,
  isRestrictedIdentity,
  disposables,
}: ShellWindowContext): void {
  const watches = new Map<string, Watch>();
  const host = (): InspectHost | null => shell.inspect;
  const answer = <Route extends BridgeRoute>(
    route: Route,
    handler: (sent: Received<(typeof BRIDGE_ROUTES)[Route]>) => RouteAnswer<Route>,
  ) =>
    disposables.defer(
      registerWindowInvokeHandler(shell.platform.channels, route, shellContentsId, (argument) =>
        handler(argument ?? {}),
      ),
    );

  let known = new Map<unknown, Record<string, unknown>>();
  answer('vantle:inspect:set-source', (snapshot) => {
    if (isRestrictedIdentity || !host()) return { unwatched: true };
    // A tab that the page told before goes by its id alone.
    const sent = Array.isArray(snapshot.tabs) ? (snapshot.tabs as (string | Record<string, unknown>)[]) : [];
    for (const tab of sent) if (typeof tab !== 'string') known.set(tab.tabId, tab);
    const tabs = () => sent.map((tab) => (typeof tab === 'string' ? known.get(tab) : tab)).filter((tab) => !!tab);
    if (known.size > sent.length) known = new Map(tabs().map((tab) => [tab.tabId, tab]));
    host()!.setSource(shellContentsId, { apps: [], ...snapshot, tabs: tabs() });
    return null;
  });
  answer('vantle:inspect:invoke', ({ channel, payload }) => host()?.dispatch(String(channel), payload ?? {}) ?? null);
  answer('vantle:inspect:watch', ({ event }) => {
    const target = targetOf(event);
    const known = watches.get(target);
    if (known) known.users++;
    else if (target) {
      const stop = host()?.watch(target, (name, data) => {
        if (!win.destroyed) win.contents.send('vantle:inspect:event', { event: name, data });
      });
      if (stop) watches.set(target, { users: 1, stop });
    }
    return null;
  });
  answer('vantle:inspect:unwatch', ({ event }) => {
    const target = targetOf(event);
    const watch = watches.get(target);
    if (watch && --watch.users === 0) {
      watches.delete(target);
      watch.stop();
    }
    return null;
  });
  disposables.defer(() => {
    for (const { stop } of watches.values()) stop();
    host()?.setSource(shellContentsId, null);
  });
}

const targetOf = (event: unknown): string => /:([^:]*)$/.exec(String(event))?.[1] ?? '';
