/** The connection to another device: answers its offer and serves the channel that it opens. */
import { networkInterfaces } from 'node:os';
import type { RTCDataChannel, RTCIceServer, RTCPeerConnection } from 'werift';
import { log } from '../base/ulog.ts';
import { HostHubConnection, type HubHandlers, type SendFrame } from './connection.ts';
import { parseInboundFrame } from './protocol.ts';
import { fpTag, parseFingerprint, verifyFpTag } from './proxy-crypto.ts';

export type IceServer = RTCIceServer;

/** Messages from the other device, relayed by the service. */
export type ClientSignal = { type: 'offer'; sdp: string; fpTag?: unknown } | { type: 'ice'; candidate: unknown };
export type PeerSignal =
  | { type: 'answer'; sdp: string; fpTag?: string }
  | { type: 'ice'; candidate: unknown }
  | { type: 'error'; reason: 'fingerprint-auth-failed' };

export type HostPeerOptions = {
  handlers: HubHandlers;
  msk: Uint8Array;
  /** The site whose rights the other device gets. The device must prove that its page is from there. */
  site: string;
  iceServers: IceServer[];
  connId?: string;
  send(signal: PeerSignal): void;
  /** Called when the channel opens or ends. */
  connected?(isConnected: boolean): void;
};
export type HostPeer = { deliver(signal: ClientSignal): void; close(): void };

/** The longest message that the engines accept. */
export const LONGEST_MESSAGE = 262_144;
/** Senders wait while more bytes than this are in flight. */
const MOST_WAITING = 1_000_000;

export function createHostPeer(options: HostPeerOptions): HostPeer {
  const { handlers, msk, site, iceServers, connId = 'peer', send, connected } = options;
  const note = (text: string) => log(`[hostHub][peer ${connId}] ${text}`);
  let line: RTCPeerConnection | null = null;
  let connection: HostHubConnection | null = null;
  let isClosed = false;
  // Handle signals one at a time: a candidate that arrives with its offer is useless before the offer is applied.
  let last = Promise.resolve();

  return {
    deliver(signal) {
      last = last
        .then(() => (isClosed ? undefined : signal.type === 'offer' ? answer(signal) : addCandidate(signal.candidate)))
        .catch((error: Error) => note(`signaling error: ${error.message}`));
    },
    close() {
      note('peer.close() called');
      end();
    },
  };

  async function answer({ sdp, fpTag: tag }: Extract<ClientSignal, { type: 'offer' }>): Promise<void> {
    note(`offer received (fpTag=${tag ? 'y' : 'n'})`);
    if (!verifyFpTag(msk, { role: 'client', site, fingerprint: parseFingerprint(sdp), tag })) {
      note('fingerprint-auth FAILED — rejecting offer');
      send({ type: 'error', reason: 'fingerprint-auth-failed' });
      return end();
    }
    line = await open();
    if (isClosed) return void line.close();
    await line.setRemoteDescription({ type: 'offer', sdp });
    await line.setLocalDescription(await line.createAnswer());
    const own = line.localDescription?.sdp ?? '';
    const fingerprint = parseFingerprint(own);
    send({ type: 'answer', sdp: own, ...(fingerprint && { fpTag: fpTag(msk, { role: 'host', site, fingerprint }) }) });
    note('answer sent — awaiting ICE/DataChannel');
  }

  async function addCandidate(candidate: unknown): Promise<void> {
    if (candidate) await line?.addIceCandidate(candidate as Parameters<RTCPeerConnection['addIceCandidate']>[0]);
  }

  /** The package is large, so load it only when the first device connects. */
  async function open(): Promise<RTCPeerConnection> {
    const { RTCPeerConnection: Connection } = await import('werift');
    const opened = new Connection({
      iceServers,
      iceUseDefaultStunServer: false, // otherwise, the library asks a public server
      compatibility: 'standard',
      maxMessageSize: LONGEST_MESSAGE,
      ...ownAddresses(),
    });
    note(`created (iceServers=${iceServers.length})`);
    let count = 0;
    opened.onIceCandidate.subscribe((candidate) => {
      if (!candidate) return note(`ICE gathering ended (${count} candidates)`);
      count++;
      send({ type: 'ice', candidate: candidate.toJSON?.() ?? candidate });
    });
    opened.iceConnectionStateChange.subscribe((state) => note(`ICE connection ${state}`));
    opened.connectionStateChange.subscribe((state) => {
      note(`connection ${state}`);
      if (state === 'failed') end(); // the other side disappeared without closing
    });
    opened.onDataChannel.subscribe(serve);
    return opened;
  }

  function serve(channel: RTCDataChannel): void {
    note(`channel "${channel.label}" ${channel.readyState}`);
    connection?.close();
    const own = new HostHubConnection(connId, sender(channel), handlers);
    connection = own;
    connected?.(true);
    channel.onMessage.subscribe((message) => {
      const frame = parseInboundFrame(message);
      if (frame) void own.handle(frame);
    });
    channel.stateChanged.subscribe((state) => {
      note(`channel "${channel.label}" ${state}`);
      if (state !== 'closed') return;
      own.close();
      if (connection === own) connected?.(false);
    });
  }

  function end(): void {
    if (isClosed) return;
    isClosed = true;
    connection?.close();
    connected?.(false);
    void Promise.resolve(line?.close()).catch(() => {});
  }
}

/** Without a network, only programs on this machine can connect, so use the loopback address. */
export function ownAddresses(): { iceInterfaceAddresses?: { udp4: string } } {
  const isAlone = Object.values(networkInterfaces()).every((all) => all?.every(({ internal }) => internal));
  return isAlone ? { iceInterfaceAddresses: { udp4: '127.0.0.1' } } : {};
}

function sender(channel: RTCDataChannel): SendFrame {
  channel.bufferedAmountLowThreshold = MOST_WAITING / 2;
  let low: PromiseWithResolvers<void> | null = null;
  const goOn = () => {
    low?.resolve();
    low = null;
  };
  channel.bufferedAmountLow.subscribe(goOn);
  channel.stateChanged.subscribe((state) => {
    if (state !== 'open') goOn();
  });
  return async (frame) => {
    const text = JSON.stringify(frame);
    if (text.length > LONGEST_MESSAGE || Buffer.byteLength(text) > LONGEST_MESSAGE)
      throw new Error(`TooLarge: this does not fit into one message between devices (${LONGEST_MESSAGE} bytes)`);
    if (channel.readyState !== 'open') return;
    channel.send(text);
    if (channel.bufferedAmount > MOST_WAITING) await (low ??= Promise.withResolvers()).promise;
  };
}
