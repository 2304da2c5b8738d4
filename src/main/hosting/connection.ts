import { errorMessage, type HubInboundFrame, type HubOutboundFrame } from './protocol.ts';

export type HubContext = {
  /** The service's id for the other device. */
  connId: string;
  /** Sends an event. Resolves when the channel accepts more. */
  emit(event: string, data?: unknown): Promise<void>;
  /** Aborted when the connection ends. */
  gone: AbortSignal;
};

export type HubHandlers = {
  invoke(channel: string, payload: unknown, context: HubContext): Promise<unknown>;
  subscribe(
    channel: string,
    payload: unknown,
    context: HubContext,
  ): Promise<{ snapshot: unknown; unsubscribe(): void }>;
};

/** Throws if the frame is too large to send. Resolves when the channel accepts more. */
export type SendFrame = (frame: HubOutboundFrame) => Promise<void>;

/** A connection from another device, for the lifetime of its channel. */
export class HostHubConnection {
  readonly connId: string;
  readonly #send: SendFrame;
  readonly #handlers: HubHandlers;
  readonly #context: HubContext;
  readonly #subscriptions = new Map<string, () => void>();
  readonly #ending = new AbortController();

  constructor(connId: string, send: SendFrame, handlers: HubHandlers) {
    this.connId = connId;
    this.#send = send;
    this.#handlers = handlers;
    this.#context = { connId, emit: (event, data) => this.emit(event, data), gone: this.#ending.signal };
  }

  get subscriptionCount(): number {
    return this.#subscriptions.size;
  }

  async emit(event: string, data?: unknown): Promise<void> {
    if (this.#isClosed) return;
    try {
      await this.#send({ t: 'evt', event, data });
    } catch (error) {
      console.warn(`[hostHub] could not send "${event}":`, errorMessage(error));
    }
  }

  async handle(frame: HubInboundFrame): Promise<void> {
    if (this.#isClosed) return;
    const { id } = frame;
    if (frame.t === 'unsub') {
      const unsubscribe = this.#subscriptions.get(id);
      this.#subscriptions.delete(id);
      return quietly(unsubscribe);
    }
    const { t, channel, payload } = frame;
    try {
      if (t === 'req') return this.#answer(id, await this.#handlers.invoke(channel, payload, this.#context));
      const { snapshot, unsubscribe } = await this.#handlers.subscribe(channel, payload, this.#context);
      if (this.#isClosed) return quietly(unsubscribe);
      quietly(this.#subscriptions.get(id));
      this.#subscriptions.set(id, unsubscribe);
      this.#answer(id, snapshot);
    } catch (error) {
      this.#refuse(id, error);
    }
  }

  close(): void {
    if (this.#isClosed) return;
    this.#ending.abort();
    for (const unsubscribe of this.#subscriptions.values()) quietly(unsubscribe);
    this.#subscriptions.clear();
  }

  get #isClosed(): boolean {
    return this.#ending.signal.aborted;
  }

  /** Sends a response. If it does not fit into a message, the caller gets an error instead of waiting forever. */
  #answer(id: string, result: unknown): void {
    if (!this.#isClosed) this.#send({ t: 'res', id, ok: true, result }).catch((error) => this.#refuse(id, error));
  }

  #refuse(id: string, error: unknown): void {
    if (!this.#isClosed) this.#send({ t: 'res', id, ok: false, error: errorMessage(error) }).catch(() => {});
  }
}

function quietly(end: (() => void) | undefined): void {
  try {
    end?.();
  } catch {
    /* the connection has ended all the same */
  }
}
