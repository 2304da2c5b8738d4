/** Other devices find this one through the service, which passes on what they say until they have their own connection. */
import { log } from '../base/ulog.ts';
import type { HubHandlers } from './connection.ts';
import { createHostPeer, type HostPeer, type IceServer, type PeerSignal } from './peer-host.ts';

export type SignalingSocket = {
  on(event: string, listener: (payload: unknown) => void): () => void;
  emit(event: string, payload: unknown): void;
};
export type HubOptions = {
  socket: SignalingSocket;
  /** The site whose rights a client gets, given the page origin that the service reports. */
  siteOf(clientOrigin: string): string;
  /** What this site's pages on other devices may do here. */
  handlersFor(site: string): HubHandlers;
  msk: Uint8Array;
  iceServers: IceServer[];
  /** Called when clients connect or leave. */
  changed?(): void;
};
type Peer = HostPeer & { site: string; isConnected: boolean };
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

  /** The sites of all connections with an open channel. */
  get origins(): string[] {
    return [...this.#peers.values()].filter(({ isConnected }) => isConnected).map(({ site }) => site);
  }

  close(): void {
    for (const stop of this.#stops.splice(0)) stop();
    for (const from of [...this.#peers.keys()]) this.#drop(from);
  }

  /** Creates a new connection for every offer, replacing an earlier one from the same device. */
  #ensurePeer(from: string, clientOrigin: string): Peer {
    const isReplaced = this.#drop(from);
    const { siteOf, handlersFor, msk, iceServers, changed } = this.#options;
    const site = siteOf(clientOrigin);
    log(`[hostHub] peer ${from} (origin="${site}"${isReplaced ? ', replaces an earlier one' : ''})`);
    const peer: Peer = {
      site,
      isConnected: false,
      ...createHostPeer({
        handlers: handlersFor(site),
        ...{ msk, site },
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
