/**
 * Runs in the document of a browser window before its own scripts, and creates `quibHost` there. It gives the guest elements their own
 * port to the main process, says when the window around the page may have changed, which the engine does not report, and covers the page
 * with a sheet while a question is open. The first visited page waits for this script, so everything that can come later is elsewhere.
 */
import {
  EARLY_KEYS,
  type EarlyKey,
  GUEST_PORT,
  HEARS_KEYS,
  PRESSED_ABOVE,
  WINDOW_CHANNEL,
  WINDOW_FREE,
  WINDOW_HELD,
} from '../../shared/guest-wire.ts';
import { habitualCommand, isHeld, keyToCommand } from '../../shared/keys.ts';
import { pageKey, passedOn } from '../../shared/page-key.ts';
import { sharedTime } from '../../shared/press-time.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { reportContextMenu } from '../context-menu.ts';
import { reportDragPlaces } from '../drag-places.ts';
import { installHost } from '../host.ts';
import { reportInput } from '../input.ts';
import { takeLateKeysOnlyInFields } from '../late-keys.ts';
import { replaceTypedWords } from '../typed-word.ts';

const LOOKS = 20;
const LOOK_MS = 500;

const run: PageScripts['shell-window'] = (windowKeys) => {
  installHost();
  takeLateKeysOnlyInFields();
  reportInput({ shortcuts: false, windowKeys, isService: false }); // keeps keys from the engine; the frame handles the browser's shortcuts itself
  reportContextMenu();
  replaceTypedWords();
  lendPort();
  watchWindow();
  reportDragPlaces();
  lieUnderQuestions();
  if (windowKeys) keepEarlyKeys(); // pages of other programs listen right away
  addEventListener('load', paintEdge);
};
export default run;

function lendPort(): void {
  // The window's first page may exist before the window's own scripts, and is announced only once, so we queue that message.
  const early: unknown[][] = [];
  let tell = (message: unknown[]): void => void early.push(message);
  quibHost.on(GUEST_PORT, (...message) => tell(message));
  const take = (event: MessageEvent) => {
    const port = event.ports[0];
    if (event.source !== window || event.data !== GUEST_PORT || !port) return;
    event.stopImmediatePropagation();
    removeEventListener('message', take, true);
    port.onmessage = (message) => quibHost.send(GUEST_PORT, ...message.data);
    tell = (message) => port.postMessage(message);
    for (const message of early.splice(0)) tell(message);
  };
  addEventListener('message', take, true);
}

/**
 * No event reports that a window was moved. During a move, the pointer is on or next to the title bar, so we poll then and for a while
 * after. An idle window costs nothing.
 */
function watchWindow(): void {
  const tell = () => quibHost.send(WINDOW_CHANNEL);
  addEventListener('resize', tell);
  document.addEventListener('visibilitychange', tell);
  matchMedia('(display-mode: fullscreen)').addEventListener('change', tell); // the size stays the same if no desktop panel takes up space
  let place = '';
  let looks = 0;
  const look = () => {
    const now = `${screenX},${screenY}`;
    if (now !== place) {
      place = now;
      looks = LOOKS;
      tell();
    }
    if (--looks > 0) setTimeout(look, LOOK_MS);
  };
  const watch = () => {
    if (looks <= 0) setTimeout(look, LOOK_MS);
    looks = LOOKS;
  };
  watch();
  for (const name of ['focus', 'blur', 'mouseover', 'mouseout']) {
    addEventListener(
      name,
      (event) => {
        if (!(event as MouseEvent).relatedTarget) watch();
      },
      { passive: true },
    );
  }
}

const INPUT = ['keydown', 'keyup', 'pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'auxclick'];
const SHEET =
  'position: fixed; inset: 0; width: 100vw; height: 100vh; max-width: none; max-height: none; margin: 0; border: 0; padding: 0; outline: 0; background: rgb(0 0 0 / 0.18)';

/**
 * While a modal dialog is open, nothing below it receives clicks or keys, including visited pages, and the focus returns afterwards. These
 * listeners run before the page's own.
 */
function lieUnderQuestions(): void {
  let sheet: HTMLDialogElement | null = null;
  const hear = (event: Event) => {
    if (!sheet) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.isTrusted && (event.type === 'pointerdown' || event.type === 'keydown')) quibHost.send(WINDOW_HELD);
  };
  for (const type of INPUT) addEventListener(type, hear, true);
  quibHost.on(PRESSED_ABOVE, (detail) => void document.dispatchEvent(new CustomEvent(PRESSED_ABOVE, { detail })));
  quibHost.on(WINDOW_HELD, (isHeld) => {
    if (Boolean(isHeld) === (sheet !== null) || !document.body) return; // we are told again once there is a body
    if (sheet) {
      sheet.close();
      sheet.remove();
      sheet = null;
      document.dispatchEvent(new Event(WINDOW_FREE));
      return;
    }
    sheet = document.createElement('dialog');
    sheet.style.cssText = SHEET;
    sheet.ariaLabel = 'A question is open in another window';
    sheet.addEventListener('cancel', (event) => event.preventDefault());
    document.body.append(sheet);
    sheet.showModal();
  });
}

/** Users type as soon as they see a window, a moment before the frame can hear keys. It gets them once it can. */
function keepEarlyKeys(): void {
  const early: EarlyKey[] = [];
  const keep = (event: KeyboardEvent) => {
    const command = keyToCommand(event) ?? habitualCommand(event, navigator.platform.startsWith('Mac'));
    const key = command ? pageKey(event) : passedOn(event);
    if (!event.isTrusted || !key) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!command || !isHeld(event, command)) early.push({ key, time: sharedTime(event.timeStamp), command });
  };
  const hand = () => {
    removeEventListener('keydown', keep, true);
    document.dispatchEvent(new CustomEvent(EARLY_KEYS, { detail: early }));
  };
  addEventListener('keydown', keep, true);
  document.addEventListener(HEARS_KEYS, hand, { once: true });
}

/** The engine draws the window's edge in the document's theme color. The browser's frame sets it itself (window-rim.ts). */
function paintEdge(): void {
  if (document.querySelector('meta[name="theme-color"]')) return;
  const edge = document.createElement('meta');
  edge.name = 'theme-color';
  document.head.append(edge);
  const paint = () => {
    edge.content = getComputedStyle(document.documentElement).getPropertyValue('--bg');
  };
  paint();
  new MutationObserver(paint).observe(document.documentElement, { attributes: true, attributeFilter: ['data-theme'] });
}
