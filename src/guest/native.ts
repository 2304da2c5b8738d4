/** What the user's own apps find in the world of their pages: access to what only the browser can do. */
import type { PageHost } from '../shared/quib-host.ts';

export function offerNative(host: PageHost): void {
  const subscribers = new Map<string, Set<(data: unknown) => void>>();
  host.on('quibNative:event', (message) => {
    const { event, data } = message as { event: string; data: unknown };
    for (const subscriber of [...(subscribers.get(event) ?? [])]) subscriber(data);
  });
  const native = {
    platform: 'desktop',
    invoke: (channel: string, payload?: unknown) => host.invoke('quibNative:invoke', { channel, payload }),
    subscribe(event: string, callback: (data: unknown) => void) {
      const own = subscribers.get(event) ?? new Set();
      subscribers.set(event, own.add(callback));
      // Some events are sent only to subscribers, and the first one reports the current state.
      if (own.size === 1) host.send('quibNative:follow', event, true);
      return () => {
        if (own.delete(callback) && own.size === 0) host.send('quibNative:follow', event, false);
      };
    },
  };
  Object.defineProperty(window, 'QuibNative', { value: Object.freeze(native), enumerable: true });
}
