/** Starts the chrome page as soon as the bridge script hands it the port to the main process. */
import { createRoot } from 'react-dom/client';
import { BRIDGE_PORT_MESSAGE, parseHandshake } from '../shared/bridge/bridge-port-protocol.ts';
import { App } from './app.tsx';
import { bridgeFromPort } from './bridge/bridge-client.ts';
import { isOwnDocument } from './bridge/own-document.ts';
import { bootRecord } from './state/boot-record.ts';
import { applyHostHandshake } from './state/platform.ts';
import './theme.css';

const PORT_WAIT_MS = 4000;

awaitShellPort();

/**
 * Either the port arrives and the app is rendered, or a notice appears after 4 seconds. The
 * listener stays after the notice, so a late port still starts the app.
 */
function awaitShellPort(): void {
  const root = document.getElementById('root');
  // Set before the wait, so that the notice already has the right theme.
  document.documentElement.dataset.theme = bootRecord().theme;
  const timer = setTimeout(() => {
    showConnecting(root, isOwnDocument(location.href) ? 'Connecting to quibnet…' : 'This page is not allowed to talk to the browser shell.');
  }, PORT_WAIT_MS);

  addEventListener('message', function receive({ source, data, ports: [port] }) {
    // Accepts only a message that this window posted to itself, with the expected type and a port.
    // Others are ignored and the wait goes on.
    if (source !== window || data?.type !== BRIDGE_PORT_MESSAGE || !port) return;
    removeEventListener('message', receive);
    clearTimeout(timer);
    // The handshake and the global `vantle` must be in place before the render, since components
    // may use them at once.
    applyHostHandshake(parseHandshake(data.handshake));
    globalThis.vantle = bridgeFromPort(port);
    clearConnecting(root);
    if (root) createRoot(root).render(<App />);
  });
}

function showConnecting(root: HTMLElement | null, text: string): void {
  // Content that is already there is left alone.
  if (!root || root.firstElementChild) return;
  root.dataset.bridgeState = 'connecting';
  const notice = document.createElement('div');
  notice.className = 'boot-notice';
  notice.textContent = text;
  root.append(notice);
}

function clearConnecting(root: HTMLElement | null): void {
  if (root?.dataset.bridgeState !== 'connecting') return;
  delete root.dataset.bridgeState;
  root.replaceChildren();
}
