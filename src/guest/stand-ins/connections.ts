/** Tells the browser about calls, so that a call does not end because its tab was out of sight for a long time. */
import { CONNECTED } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn } from '../stand-in.ts';

/** Pages close connections without any event, so we poll. */
const LOOK_MS = 1000;

export function tellConnections(host: PageHost): void {
  if (!globalThis.RTCPeerConnection) return;
  const peers = new Set<RTCPeerConnection>();
  let told = false;
  let timer = 0;
  const look = () => {
    for (const peer of peers) if (peer.connectionState === 'closed') peers.delete(peer);
    const isConnected = [...peers].some(({ connectionState }) => connectionState === 'connected');
    if (isConnected !== told) host.send(CONNECTED, (told = isConnected));
    timer = peers.size > 0 ? window.setTimeout(look, LOOK_MS) : 0;
  };
  standIn(
    RTCPeerConnection.prototype,
    'setLocalDescription',
    (engine) =>
      function (...given) {
        peers.add(this);
        if (timer === 0) timer = window.setTimeout(look, LOOK_MS);
        return engine.apply(this, given);
      },
  );
}
