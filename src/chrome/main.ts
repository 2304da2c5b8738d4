/**
 * Starts the chrome page: first the page that the user wants to see, then, as soon as the bridge script provides the port to the main
 * process, the frame around it. The frame is a separate file, many times as large as this one.
 */
import { BRIDGE_PORT_MESSAGE } from '../shared/bridge/bridge-port-protocol.ts';
import { bridgeFromPort } from './host/desktop/bridge-client.ts';
import { isOwnDocument } from './host/desktop/own-document.ts';
import { openFirstPage } from './content/page-card.ts';
import { bootRecord } from './state/boot-record.ts';
import { showLastPicture } from './state/last-picture.ts';
import './fonts.css';
import './theme.css';

const PORT_WAIT_MS = 4000;
/** A slow site must not delay the frame. */
const PAGE_WAIT_MS = 100;

// Screen readers on Linux read a new document aloud from its top, and meanwhile take letters that are typed in a page for commands. They
// don't if it was opened at a place in it.
history.replaceState(null, '', '#window');

const frame = pageBegins().then(() => import('./start-frame.tsx'));
awaitShellPort();
openFirstPage();
showLastPicture();

/** The first page's process is starting. Reading a large file now would slow it down. */
function pageBegins(): Promise<unknown> {
  const page = globalThis.vantleFirst?.element;
  if (!page) return Promise.resolve();
  const begins = new Promise((resolve) => page.addEventListener('loadcommit', resolve, { once: true }));
  return Promise.race([begins, new Promise((resolve) => setTimeout(resolve, PAGE_WAIT_MS))]);
}

function awaitShellPort(): void {
  const root = document.getElementById('root');
  document.documentElement.dataset.theme = bootRecord().theme;
  const timer = setTimeout(() => {
    showConnecting(
      root,
      isOwnDocument(location.href)
        ? 'Connecting to quibnet…'
        : 'This page is not allowed to talk to the browser shell.',
    );
  }, PORT_WAIT_MS);

  addEventListener('message', function receive({ source, data, ports: [port] }) {
    if (source !== window || data?.type !== BRIDGE_PORT_MESSAGE || !port) return;
    removeEventListener('message', receive);
    clearTimeout(timer);
    globalThis.vantle = bridgeFromPort(port);
    clearConnecting(root);
    if (root) void frame.then(({ showFrame }) => showFrame(root));
  });
}

function showConnecting(root: HTMLElement | null, text: string): void {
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
