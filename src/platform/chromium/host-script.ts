/**
 * Runs in a page, in a world of our own, before anything else there: makes `quibHost`. `installHost` is sent as text, so it
 * uses nothing from outside its own body. What the page sends before the main process has connected the world waits in it.
 */

/** Name of the script world that the bridge script and the guest script share. */
export const HOST_WORLD = 'quib';
export const BINDING = 'quibSend';

/** What a page sends: kind, number of the request, channel, arguments. */
export type PageMessage = ['invoke' | 'send', number, string, unknown[]];
/** What it gets: a message on a channel, or the reply to a request. */
export type HostMessage = ['event', string, unknown[]] | ['reply', number, boolean, unknown];

export const hostScript = (): string => `(${installHost})();`;

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
function installHost(): void {
  const page = globalThis as any;
  if (page.quibHost) return;
  const early: string[] = [];
  let post = (text: string) => void early.push(text);
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  let lastId = 0;

  const host = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        waiting.set(++lastId, { resolve, reject });
        post(JSON.stringify(['invoke', lastId, channel, args]));
      }),
    send: (channel: string, ...args: unknown[]) => post(JSON.stringify(['send', 0, channel, args])),
    on(channel: string, listener: (...args: unknown[]) => void) {
      const entry = (...args: unknown[]) => listener(...args);
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set.add(entry));
      return () => void set.delete(entry);
    },
  };
  const receive = (text: string) => {
    const [kind, key, first, second] = JSON.parse(text);
    if (kind === 'reply') {
      const request = waiting.get(key);
      waiting.delete(key);
      if (first) request?.resolve(second);
      else request?.reject(new Error(second));
      return;
    }
    for (const listener of [...(listeners.get(key) ?? [])]) {
      try {
        listener(...first);
      } catch (error) {
        page.reportError(error);
      }
    }
  };
  const connect = () => {
    if (!page.quibSend) return;
    post = page.quibSend;
    for (const text of early.splice(0)) post(text);
  };
  Object.defineProperty(page, 'quibHost', { value: Object.freeze(host) });
  Object.defineProperty(page, 'quibReceive', { value: receive });
  Object.defineProperty(page, 'quibConnect', { value: connect });
  connect(); // a page that was slow to start may have been connected before this ran
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
