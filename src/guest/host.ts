/**
 * Makes `quibHost` in the world of our scripts, before anything else there. What the page sends before the main process has
 * connected the world waits in it.
 */
import type { HostMessage, PageMessage } from '../shared/host-wire.ts';
import type { QuibHost } from '../shared/quib-host.ts';

declare global {
  var quibSend: ((text: string) => void) | undefined;
  /** The main process calls these. */
  var quibReceive: (text: string, isPacked?: boolean) => void;
  var quibConnect: () => void;
}

const perDocument: (() => void)[] = [];
let lastDocument = document;

/** Now, and again when the blank document of a new frame gives way to one of its site: window and scripts stay then. */
export function forEachDocument(run: () => void): void {
  perDocument.push(run);
  run();
}

export function installHost(): void {
  if ((globalThis as { quibHost?: QuibHost }).quibHost) return;
  const early: string[] = [];
  let write = (text: string): void => void early.push(text);
  const { host, receive } = makeHost((message) => write(JSON.stringify(message)));
  const connect = () => {
    if (!globalThis.quibSend) return;
    write = globalThis.quibSend;
    for (const text of early.splice(0)) write(text);
    if (document === lastDocument) return;
    lastDocument = document;
    for (const run of perDocument) run();
  };
  Object.defineProperty(globalThis, 'quibHost', { value: host });
  Object.defineProperty(globalThis, 'quibReceive', { value: unpacking((text) => receive(JSON.parse(text))) });
  Object.defineProperty(globalThis, 'quibConnect', { value: connect });
  connect(); // a page that was slow to start may have been connected before this ran
}

/** Long texts come deflated, and what follows one waits for it. */
function unpacking(take: (text: string) => void): (text: string, isPacked?: boolean) => void {
  let last: Promise<void> | null = null;
  return (text, isPacked = false) => {
    if (!isPacked && !last) return take(text);
    const [before, whole] = [last, isPacked ? inflate(text) : text];
    const mine = (async () => {
      await before;
      take(await whole);
    })()
      .catch(reportError)
      .finally(() => {
        if (last === mine) last = null;
      });
    last = mine;
  };
}

const inflate = (text: string): Promise<string> =>
  new Response(
    new Blob([Uint8Array.fromBase64(text)]).stream().pipeThrough(new DecompressionStream('deflate-raw')),
  ).text();

/** `listens` is told of each channel that somebody hears for the first time. */
export function makeHost(
  post: (message: PageMessage) => void,
  listens: (channel: string) => void = () => {},
): { host: QuibHost; receive: (message: HostMessage) => void } {
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;
  return {
    host: Object.freeze({
      invoke(channel: string, ...args: unknown[]) {
        const answer = Promise.withResolvers<unknown>();
        waiting.set(++lastId, answer);
        post(['invoke', lastId, channel, args]);
        return answer.promise;
      },
      send: (channel: string, ...args: unknown[]) => post(['send', 0, channel, args]),
      on(channel: string, listener: (...args: unknown[]) => void) {
        const entry = (...args: unknown[]) => listener(...args);
        const set = listeners.get(channel) ?? new Set();
        if (!listeners.has(channel)) listens(channel);
        listeners.set(channel, set.add(entry));
        return () => void set.delete(entry);
      },
    }),
    receive(message) {
      if (message[0] === 'reply') {
        const [, id, ok, value, code] = message;
        const request = waiting.get(id);
        waiting.delete(id);
        if (ok) request?.resolve(value);
        else request?.reject(Object.assign(new Error(String(value)), code && { code }));
        return;
      }
      const [, channel, args] = message;
      for (const listener of [...(listeners.get(channel) ?? [])]) {
        try {
          listener(...args);
        } catch (error) {
          reportError(error);
        }
      }
    },
  };
}
