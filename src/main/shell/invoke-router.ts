/** Lets every shell window answer the same channel for its own page alone. */
import type { Channels, Unlisten } from '../../platform/index.ts';

type Handler = (...args: unknown[]) => unknown;
type Route = { host: Channels; handlers: Map<number, Handler>; close: Unlisten };

const routes = new Map<string, Route>();

/** A call from any other page is answered null. */
export function registerWindowInvokeHandler(host: Channels, channel: string, senderId: number, handler: Handler): () => void {
  let route = routes.get(channel);
  if (!route) {
    const handlers = new Map<number, Handler>();
    const close = host.handle(channel, 'chrome', async ({ contents }, ...args) => (await handlers.get(contents.id)?.(...args)) ?? null);
    route = { host, handlers, close };
    routes.set(channel, route);
  }
  if (route.host !== host) throw new Error(`IPC channel ${channel} is already registered on another host`);
  const { handlers, close } = route;
  handlers.set(senderId, handler);
  let done = false;
  return () => {
    if (done) return;
    done = true;
    handlers.delete(senderId);
    if (handlers.size > 0) return;
    close();
    routes.delete(channel);
  };
}
