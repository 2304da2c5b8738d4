/** Lets every shell window answer the same channel for its own page alone. */
import type { Channels, Unlisten } from '../../platform/index.ts';
import type { BridgeRoute, RouteAnswer } from '../../shared/bridge/bridge-port-protocol.ts';

type Handler<Answer> = (...args: unknown[]) => Answer | Promise<Answer>;
/**
 * `handlers` is keyed by the id of the page's contents.
 */
type Route = { host: Channels; handlers: Map<number, Handler<unknown>>; close: Unlisten };

/**
 * One entry per channel, kept only while at least one window has a handler on it.
 */
const routes = new Map<string, Route>();

/** A call from any other page is answered null. */
export function registerWindowInvokeHandler<Route extends BridgeRoute>(
  host: Channels,
  channel: Route,
  senderId: number,
  handler: Handler<RouteAnswer<Route>>,
): () => void {
  let route = routes.get(channel);
  if (!route) {
    const handlers = new Map<number, Handler<unknown>>();
    // The handler is looked up at each call, so windows that register later need no listener of
    // their own. An undefined answer also becomes null.
    const close = host.handle(
      channel,
      'chrome',
      async ({ contents }, ...args) => (await handlers.get(contents.id)?.(...args)) ?? null,
    );
    route = { host, handlers, close };
    routes.set(channel, route);
  }
  if (route.host !== host) throw new Error(`IPC channel ${channel} is already registered on another host`);
  const { handlers, close } = route;
  handlers.set(senderId, handler);
  // Without this, a repeated call could remove a later handler for the same id, or drop a route
  // that was opened anew.
  let done = false;
  return () => {
    if (done) return;
    done = true;
    handlers.delete(senderId);
    // The last window to leave closes the channel, and the next registration may then use another
    // host.
    if (handlers.size > 0) return;
    close();
    routes.delete(channel);
  };
}
