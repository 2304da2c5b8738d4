/** Other devices find this one by way of the service, which passes on what they say until they have a line of their own. */
import { log } from '../base/ulog.ts';
import type { HubHandlers } from './connection.ts';
import { createHostPeer, type HostPeer, type IceServer, type PeerSignal } from './peer-host.ts';

export type SignalingSocket = {
  on(event: string, listener: (payload: unknown) => void): () => void;
  emit(event: string, payload: unknown): void;
};
export type HubOptions = {
  socket: SignalingSocket;
  /** What a page of this origin on another device may do here. */
  handlersFor(clientOrigin: string): HubHandlers;
  msk: Uint8Array;
  iceServers: IceServer[];
  /** Who is connected has changed. */
  changed?(): void;
};
type Peer = HostPeer & { origin: string; isConnected: boolean };
type Fields = Record<string, unknown>;

export class HostSignalingHub {
  readonly #options: HubOptions;
  readonly #peers = new Map<string, Peer>();
  readonly #stops: (() => void)[];

  constructor(options: HubOptions) {
    this.#options = options;
    const { socket } = options;
    const heard = (event: string, hear: (from: string, payload: Fields) => void) =>
      socket.on(event, (payload) => {
        const { from, ...rest } = (payload ?? {}) as Fields;
        if (typeof from === 'string') hear(from, rest);
      });
    this.#stops = [
      heard('rtc:offer', (from, { origin, sdp, fpTag }) =>
        this.#ensurePeer(from, textOf(origin)).deliver({ type: 'offer', sdp: textOf(sdp), fpTag }),
      ),
      heard('rtc:ice', (from, { candidate }) => this.#peers.get(from)?.deliver({ type: 'ice', candidate })),
      heard('rtc:bye', (from) => this.#drop(from)),
    ];
  }

  get peerCount(): number {
    return this.#peers.size;
  }

  /** Of those with an open channel. */
  get origins(): string[] {
    return [...this.#peers.values()].filter(({ isConnected }) => isConnected).map(({ origin }) => origin);
  }

  close(): void {
    for (const stop of this.#stops.splice(0)) stop();
    for (const from of [...this.#peers.keys()]) this.#drop(from);
  }

  /** Every offer begins anew. */
  #ensurePeer(from: string, origin: string): Peer {
    const isReplaced = this.#drop(from);
    log(`[hostHub] peer ${from} (origin="${origin}"${isReplaced ? ', replaces an earlier one' : ''})`);
    const { handlersFor, msk, iceServers, changed } = this.#options;
    const peer: Peer = {
      origin,
      isConnected: false,
      ...createHostPeer({
        handlers: handlersFor(origin),
        msk,
        iceServers,
        connId: from,
        send: (signal) => this.#tell(from, signal),
        connected(isConnected) {
          peer.isConnected = isConnected;
          changed?.();
        },
      }),
    };
    this.#peers.set(from, peer);
    return peer;
  }

  #drop(from: string): boolean {
    const peer = this.#peers.get(from);
    this.#peers.delete(from);
    peer?.close();
    return peer !== undefined;
  }

  #tell(to: string, { type, ...signal }: PeerSignal): void {
    this.#options.socket.emit(`rtc:${type}`, { to, ...signal });
  }
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
