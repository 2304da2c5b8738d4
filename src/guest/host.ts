/**
 * Creates `quibHost` in the world of our scripts, before anything else there. Messages from the page wait in it until the main process
 * has connected the world.
 */
import type { HostMessage, PageMessage, Plea } from '../shared/host-wire.ts';
import { pack, unpack } from '../shared/long-texts.ts';
import type { PageHost } from '../shared/quib-host.ts';

declare global {
  var quibSend: ((text: string) => void) | undefined;
  /** Called by the main process. */
  var quibReceive: (text: string, isPacked?: boolean) => void;
  var quibConnect: (write?: (text: string) => void) => void;
  /** Opens a socket and resolves to whether it is open; null: there is none. Only in documents that can have a socket (scripts/lane.ts). */
  var quibWiden: ((address: string | null) => Promise<boolean>) | undefined;
}

/** Forwards messages from the page's own world. */
export type Voice = {
  invoke(channel: string, args: unknown[], plea: Plea): Promise<unknown>;
  send(channel: string, args: unknown[], plea: Plea): void;
  /** Receives what the main process tells the page's own world. */
  hearForPage(listener: (channel: string, args: unknown[]) => void): void;
  tellPage(channel: string, args: unknown[]): void;
};

const perDocument: (() => void)[] = [];
let lastDocument = document;

/** Runs now, and again when a new frame's blank document is replaced by one of its site, since window and scripts are then reused. */
export function forEachDocument(run: () => void): void {
  perDocument.push(run);
  run();
}

export function installHost(): Voice | null {
  if ((globalThis as { quibHost?: PageHost }).quibHost) return null;
  const early: string[] = [];
  let write = (text: string): void => {
    early.push(text);
    connect(); // the road may already exist, although the main process can't tell us yet
  };
  // Packing only pays off in documents that send a lot; elsewhere it is slower.
  const { host, voice, receive } = makeHost((message) =>
    write((globalThis.quibWiden ? pack : JSON.stringify)(message)),
  );
  const connect = (road = globalThis.quibSend) => {
    if (!road) return;
    write = road;
    if (origin === 'null') write('["opaque",0,"",[]]');
    for (const text of early.splice(0)) write(text);
    if (document === lastDocument) return;
    lastDocument = document;
    for (const run of perDocument) run();
  };
  Object.defineProperty(globalThis, 'quibHost', { value: host });
  Object.defineProperty(globalThis, 'quibReceive', {
    value: unpacking((text) => receive(unpack(text) as HostMessage)),
  });
  Object.defineProperty(globalThis, 'quibConnect', { value: connect });
  connect(); // a page that was slow to start may have been connected before this ran
  return voice;
}

/** Long texts arrive compressed, and later messages wait for them. */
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

function makeHost(post: (message: PageMessage) => void): {
  host: PageHost;
  voice: Voice;
  receive: (message: HostMessage) => void;
} {
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const forPage: ((channel: string, args: unknown[]) => void)[] = [];
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;
  const tellPage = (channel: string, args: unknown[]) => {
    for (const tell of forPage) tell(channel, args);
  };
  const invoke = (channel: string, args: unknown[], ...plea: [Plea?]) => {
    const answer = Promise.withResolvers<unknown>();
    waiting.set(++lastId, answer);
    post(['invoke', lastId, channel, args, ...plea]);
    return answer.promise;
  };
  const send = (channel: string, args: unknown[], ...plea: [Plea?]) => post(['send', 0, channel, args, ...plea]);
  return {
    host: Object.freeze({
      invoke: (channel: string, ...args: unknown[]) => invoke(channel, args),
      send: (channel: string, ...args: unknown[]) => send(channel, args),
      on(channel: string, listener: (...args: unknown[]) => void) {
        const entry = (...args: unknown[]) => listener(...args);
        const set = listeners.get(channel) ?? new Set();
        listeners.set(channel, set.add(entry));
        return () => void set.delete(entry);
      },
    }),
    voice: { invoke, send, hearForPage: (listener) => void forPage.push(listener), tellPage },
    receive(message) {
      if (message[0] === 'reply') {
        const [, id, ok, value, code] = message;
        const request = waiting.get(id);
        waiting.delete(id);
        if (ok) request?.resolve(value);
        else request?.reject(Object.assign(new Error(String(value)), code && { code }));
        return;
      }
      const [kind, channel, args] = message;
      if (kind === 'page-event') {
        return tellPage(channel, args);
      }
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
