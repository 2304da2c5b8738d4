import type { PageMessage } from '../../shared/host-wire.ts';
import type { Access, Channels, Sender } from '../channels.ts';
import type { Unlisten } from '../events.ts';
import type { Roads } from './road.ts';

type Handler = { access: Access; answer: (sender: Sender, ...args: unknown[]) => unknown };

export class PageChannels implements Channels {
  /** Connections to documents that exchange a lot of data. */
  readonly roads: Roads | null;
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();

  constructor(roads: Roads | null = null) {
    this.roads = roads;
  }

  handle(channel: string, access: Access, answer: Handler['answer']): Unlisten {
    if (this.#handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler.`);
    const handler = { access, answer };
    this.#handlers.set(channel, handler);
    return () => {
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel);
    };
  }

  listen(channel: string, access: Access, listener: Handler['answer']): Unlisten {
    const entry = { access, answer: listener };
    const set = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, set.add(entry));
    return () => void set.delete(entry);
  }

  async receive(
    [kind, , channel, args]: PageMessage,
    sender: Sender,
    reply: (ok: boolean, value: unknown, code?: string) => void,
  ): Promise<void> {
    if (kind === 'send') {
      for (const { access, answer } of [...(this.#listeners.get(channel) ?? [])]) {
        if (mayCall(access, sender)) {
          try {
            answer(sender, ...args);
          } catch (error) {
            queueMicrotask(() => {
              throw error;
            });
          }
        }
      }
      return;
    }
    const handler = this.#handlers.get(channel);
    if (!handler || !mayCall(handler.access, sender))
      return reply(false, `The channel "${channel}" is not open to this page.`);
    try {
      reply(true, (await handler.answer(sender, ...args)) ?? null);
    } catch (error) {
      const { code } = fieldsOf(error);
      reply(false, error instanceof Error ? error.message : String(error), typeof code === 'string' ? code : undefined);
    }
  }
}

const fieldsOf = (error: unknown): { code?: unknown } => (typeof error === 'object' && error !== null ? error : {});

function mayCall(access: Access, sender: Sender): boolean {
  const { contents, frame, apart, plea } = sender;
  const isVisited = contents.kind === 'guest' || contents.kind === 'popup' || contents.kind === 'hidden';
  if (apart || access === 'apart') return access === 'apart' && apart !== undefined;
  if (plea || typeof access === 'object') {
    if (!plea || typeof access !== 'object' || !isVisited) return false;
    const { pages, pressed, feature } = access;
    const isFit = (!pressed || plea.pressed) && (!feature || plea.features.includes(feature));
    return isFit && (pages === 'all' || pages(sender));
  }
  if (access === 'any') return true;
  if (typeof access === 'function') return access(sender);
  // A window's page could be navigated elsewhere, for example by a link dropped on it, so its origin is checked too.
  return access === 'chrome'
    ? contents.kind === 'chrome' && frame.top && frame.origin.startsWith('isolated-app:')
    : isVisited;
}
