/**
 * Runs in every document of a shell window, out of the page's reach, and gives our chrome page the one port through which it
 * talks to the main process.
 */
import { BRIDGE_HANDSHAKE_CHANNEL, BRIDGE_PORT_MESSAGE } from '../../../shared/bridge/bridge-port-protocol.ts';
import type {} from '../../../shared/quib-host.ts';
import { type BridgePortHost, serveBridgePort } from './bridge-port.ts';
import { isOwnDocument } from './own-document.ts';

const host: BridgePortHost = {
  invoke: (route, command, args) =>
    route === 'vantle:invoke' ? quibHost.invoke(route, command, args) : quibHost.invoke(route, args),
  on: (channel, listener) => quibHost.on(channel, listener),
  warn: (message) => console.warn(`[vantle-bridge] ${message}`),
};

let handed = false;

quibHost.on(BRIDGE_HANDSHAKE_CHANNEL, handPort);

addEventListener(
  'auxclick',
  (event) => {
    if (event.button !== 3 && event.button !== 4) return;
    event.preventDefault();
    quibHost.send('quib:mouse-nav', event.button);
  },
  { capture: true },
);

function handPort(): void {
  if (handed) return;
  if (!isOwnDocument(location.href)) {
    host.warn?.(`refusing to hand the shell port to an untrusted document: ${location.href}`);
    return;
  }
  handed = true;
  const { port1, port2 } = new MessageChannel();
  // Serve the port before the page gets it: what the main process sends from now on waits in the channel.
  const dispose = serveBridgePort(port1, host);
  try {
    window.postMessage({ type: BRIDGE_PORT_MESSAGE }, '*', [port2]);
  } catch (error) {
    handed = false;
    dispose();
    console.error(`[vantle-bridge] could not deliver the shell port: ${error}`);
  }
}
