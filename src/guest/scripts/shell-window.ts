/**
 * Runs in the document of a browser window before its own scripts, and creates `quibHost` there. It gives the guest elements their own
 * port to the main process, says when the window around the page may have changed, which the engine does not report, and covers the page
 * with a sheet while a question is open. The first visited page waits for this script, so everything that can come later is elsewhere.
 */
import {
  EARLY_KEYS,
  GUEST_PORT,
  HEARS_KEYS,
  WINDOW_CHANNEL,
  WINDOW_FREE,
  WINDOW_HELD,
} from '../../shared/guest-wire.ts';
import { habitualCommand, keyToCommand } from '../../shared/keys.ts';
import { keptShortcut, passedOn, type TimedKey } from '../../shared/page-key.ts';
import { sharedTime } from '../../shared/press-time.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { reportContextMenu } from '../context-menu.ts';
import { installHost } from '../host.ts';
import { reportInput } from '../input.ts';
import { replaceTypedWords } from '../typed-word.ts';

/** Early keys are pressed again as of this long ago at most: a press of long ago would count for nothing. */
const RECENT_MS = 100;
/** A page that hangs never says that it has heard such a key. */
const SILENCE_MS = 3000;
const LOOKS = 20;
const LOOK_MS = 500;

const run: PageScripts['shell-window'] = (windowKeys) => {
  installHost();
  reportInput({ shortcuts: false, windowKeys, isService: false }); // keeps keys from the engine; the browser's shortcuts are the frame's own business
  reportContextMenu();
  replaceTypedWords();
  lendPort();
  watchWindow();
  lieUnderQuestions();
  if (windowKeys) keepEarlyKeys(); // other programs' pages hear keys at once
  addEventListener('load', paintEdge);
};
export default run;

function lendPort(): void {
  // The window's first page may be there before the window's own scripts, and is told of only once: so such news waits.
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
 * Nothing announces that a window was moved. Whoever moves it has the pointer on its title row or beside it, so that is when to
 * look, and for a while after; a window that is left alone costs nothing.
 */
function watchWindow(): void {
  const tell = () => quibHost.send(WINDOW_CHANNEL);
  addEventListener('resize', tell);
  document.addEventListener('visibilitychange', tell);
  matchMedia('(display-mode: fullscreen)').addEventListener('change', tell); // without another size where no panel takes room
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
 * Nothing below a modal dialog takes a press or the keyboard, visited pages included, and what had the keyboard gets it back. These
 * listeners come before those of the page.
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

/**
 * People type as soon as they see a window, and the frame comes a moment later. What they press until then is pressed again, and what they
 * press meanwhile after it. All keep the time of their press, by which letters are put in order.
 */
function keepEarlyKeys(): void {
  let early: TimedKey[] = [];
  let again: TimedKey[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  const keep = (event: KeyboardEvent) => {
    const isCommand = keyToCommand(event) ?? habitualCommand(event, navigator.platform.startsWith('Mac'));
    const key = isCommand ? keptShortcut(event) : passedOn(event);
    if (!event.isTrusted || !key) return;
    const next = again[0]?.key;
    if (next?.key === key.key && next.modifiers === key.modifiers) {
      again.shift();
      if (again.length === 0) queueMicrotask(pressAgain); // after the page has heard this one
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
    early.push({ key, time: sharedTime(event.timeStamp) });
  };
  const pressAgain = () => {
    clearTimeout(timer);
    if (early.length === 0) return removeEventListener('keydown', keep, true);
    const oldest = sharedTime() - RECENT_MS;
    again = early.map(({ key, time }, index) => ({ key, time: Math.max(time, oldest + index) }));
    early = [];
    quibHost.send(EARLY_KEYS, again);
    timer = setTimeout(pressAgain, SILENCE_MS);
  };
  // What was not heard here by now went to a page that has got the keyboard, and so does the rest.
  quibHost.on(EARLY_KEYS, (last) => {
    if (again.at(-1)?.time === last) pressAgain();
  });
  addEventListener('keydown', keep, true);
  document.addEventListener(HEARS_KEYS, pressAgain, { once: true });
}

/** The engine draws the window's edge in the colour that the document names. The browser's frame sees to that itself (window-rim.ts). */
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
