/** Keys and clicks of the user. Only events that the engine vouches for count. Shortcuts never reach the page, except for those of Back and Forward. */

import { FIRST_SECRET_KEY, type FoundLink } from '../shared/guest-reports.ts';
import {
  fillsScreen,
  habitualCommand,
  isHeld,
  keyName,
  keyToCommand,
  opensWindow,
  PAGES_FIRST,
  TAKES_KEYBOARD,
} from '../shared/keys.ts';
import { FULL_SCREEN_KEYS } from '../shared/page-questions.ts';
import { beginsText, correctTime, letterKey, passedOn } from '../shared/page-key.ts';
import { pastTime, sharedTime } from '../shared/press-time.ts';
import { releaseWaits, waitsForClicks } from './late-keys.ts';
import { report } from './report.ts';
import { keepTypedOrder, noteTyped, takeTypedSince } from './typed-order.ts';
import { KeyUse } from './used-key.ts';
import { placeOf } from './writing/written.ts';

/**
 * Ctrl shortcuts of the engine's own window, which we suppress after the page has had them. "0" is missing on purpose: if the wheel ever
 * zooms the whole window, it resets that.
 */
const ENGINE_KEYS = new Set([...'nosuhegqjptwrfd+=-123456789', 'tab', 'f4', 'f5', 'pageup', 'pagedown']);
/** More of them with Ctrl+Shift; without Shift, these keys edit text. */
const ENGINE_SHIFT_KEYS = new Set(['a', 'b', 'c', 'i', 'delete']);
/** With Alt, they open the engine's own menu, where the browser could be uninstalled. */
const ENGINE_ALT_KEYS = new Set(['e', 'f']);
const ENGINE_PLAIN_KEYS = new Set([
  'f1',
  'f3',
  'f5',
  'f6',
  'f7',
  'f10',
  'f11',
  'f12',
  'browserback',
  'browserforward',
  'browserrefresh',
  'browserhome',
  'browsersearch',
  'browserfavorites',
]);
const CONTROLS =
  'button, input, select, textarea, summary, label, [role=button], [role=menuitem], [role=tab], [role=checkbox], [role=switch], [role=link], [contenteditable]';

/** What the engine closes when Escape is pressed, before anything of ours. */
const CLOSED_BY_ESCAPE = 'dialog:modal, [popover]:not([popover=manual]):popover-open';

/** Opens the developer tools, unless the page uses it: in old office programs, it often cancels or saves. */
const TOOLS_KEY = 'F12';

/** How long keys are passed on: even on a busy machine, the focus moves within this time. */
const TYPES_AHEAD_MS = 5000;

/** A browser shortcut that arrives later is ignored: the page was hanging, and the user has long moved on. */
const LATE_MS = 1000;
/** These do no harm late, while the address that was typed after them would be lost. */
const BEGINS_ADDRESS = new Set<string | null>(['new-tab', 'focus-omni', 'command-palette']);

declare global {
  /** Takes a key that was pressed in a player's built-in controls, where it reaches no other listener. */
  var quibHearKey: ((event: KeyboardEvent) => void) | undefined;
  /** The same for a mouse button. */
  var quibHearPress: ((event: MouseEvent) => void) | undefined;
}

const isMac = navigator.platform.startsWith('Mac');

/** The least that one notch of a wheel scrolls, in pixels; touchpads send many small steps. */
const WHEEL_NOTCH = 50;

/** A field on the start page whose text goes to the browser's own field, which understands addresses and has suggestions. */
const ADDRESS_FIELD = 'input[data-address-field]';

/** `windowKeys`: Ctrl+N opens a window, even where the browser's other shortcuts are off. */
export function reportInput({
  shortcuts,
  windowKeys = shortcuts,
  isService,
}: {
  shortcuts: boolean;
  windowKeys?: boolean;
  isService: boolean;
}): void {
  const first = { capture: true, passive: false } as const;
  /**
   * Since when typing here has been meant for another place, such as the address field or another tab; 0 while it is meant for this page.
   * Until the focus has moved, letters may still arrive here, and again if the engine moves it back and forth. We are told when it is this
   * page's turn again, and get back letters that arrived too late.
   */
  let awaySince = 0;
  /** Whether a mouse button is held that was pressed here, or whose drag from another page was reported. */
  let isDragKnown = false;
  /** Time of the last mouse press in this document. */
  let pressed = 0;
  /** Set when a shortcut arrives too late. Earlier keys were meant for what it would have opened, and are ignored. */
  let deafUntil = 0;
  const isLate = ({ timeStamp }: Event, most = LATE_MS) => performance.now() - timeStamp > most;
  const isVoid = (event: KeyboardEvent, command: string | null) =>
    isLate(event, BEGINS_ADDRESS.has(command) ? TYPES_AHEAD_MS : LATE_MS);
  /** Where an input method is at work. Moving the text elsewhere would tear the word apart that it is still putting together. */
  let composed: EventTarget | null = null;
  const isForAddress = ({ target }: Event) =>
    shortcuts &&
    isService &&
    (target as Element).matches?.(ADDRESS_FIELD) &&
    !(target === composed && (target as HTMLInputElement).value);
  const askForField = (event: Event) => {
    report('quib:shortcut', 'focus-omni', time(event));
    awaySince = time(event);
  };
  /** The keys that a full-screen page has asked for, such as Ctrl+R in a game where Ctrl ducks and R reloads. */
  let kept: string[] | null = null;
  quibHost.on(FULL_SCREEN_KEYS, (codes) => (kept = codes as string[] | null));
  const isKept = ({ code }: KeyboardEvent) =>
    kept !== null && document.fullscreenElement !== null && (kept.length === 0 || kept.includes(code));
  // Text that was not typed key by key: pasted with the mouse, dropped, or composed from several keys.
  addEventListener('input', (event) => {
    const field = event.target as HTMLInputElement;
    if (!event.isTrusted || (event as InputEvent).isComposing || !isForAddress(event) || !field.value.trim()) return;
    askForField(event);
    for (const letter of field.value.trim()) report('quib:typed', { key: letterKey(letter), time: time(event) });
    field.value = '';
  });
  quibHost.on('quib:keep-keys', (closed) => {
    // otherwise the user has moved on to yet another place
    if (Number(closed) >= pastTime(awaySince)) awaySince = 0;
  });
  quibHost.on('quib:send-keys', (since) => {
    if (Number(since) < pastTime(pressed)) return; // the user has returned here since then
    awaySince = Math.max(pastTime(awaySince), Number(since));
    const own = Number(since) - sharedTime(0); // converted to this document's clock
    for (const { key, time } of takeTypedSince(own)) report('quib:typed', { key, time: sharedTime(time) });
  });
  let latest: KeyboardEvent | null = null;
  const escape = new KeyUse();
  const hearFirst = (event: KeyboardEvent) => {
    latest = event;
    if (event.key === 'Escape' && event.isTrusted) escape.begin(event);
    correctTime(event);
    removeEventListener('keydown', hearLast); // so that `hearLast` comes after the page's newer listeners
    addEventListener('keydown', hearLast);
    if (!event.isTrusted || event.key === 'Unidentified') return; // "Unidentified" carries one of our editing commands
    const { key, metaKey: meta, ctrlKey: control, altKey: alt } = event;
    if (key === 'Process') composed = event.target;
    if (control || meta || alt || /^(F\d+|Browser.+)$/.test(key)) hearWhereItEnds(event);
    const command = shortcuts && !isKept(event) ? keyToCommand(event) : null;
    if (event.timeStamp < deafUntil || (command && isVoid(event, command))) {
      event.preventDefault();
      event.stopImmediatePropagation();
      deafUntil = Math.max(deafUntil, performance.now());
      return;
    }
    if (command && !PAGES_FIRST.has(command)) {
      event.preventDefault();
      event.stopImmediatePropagation();
      if (isHeld(event, command)) return;
      report('quib:shortcut', command, time(event));
      awaySince = TAKES_KEYBOARD.has(command) ? time(event) : 0;
      return;
    }
    const passed = passedOn(event);
    const isAwaited = () => time(event) >= awaySince && time(event) < awaySince + TYPES_AHEAD_MS;
    if (passed && beginsText(passed) && isForAddress(event) && !isAwaited()) askForField(event);
    const typed = isAwaited() ? passed : null;
    if (typed) {
      event.preventDefault();
      event.stopImmediatePropagation();
      report('quib:typed', { key: typed, time: time(event) });
      return;
    }
    if (shortcuts && waitsForClicks(event, passed)) return;
    if (passed && isForNoField()) report('quib:strayed', { key: passed, time: time(event) });
    noteTyped(event);
    if (isLate(event) && (control || meta || alt || /^(F\d+|Escape)$/.test(key))) return; // the window's keys
    const presses = key === 'Enter' || key === ' ';
    const told = isKept(event) || key === TOOLS_KEY ? undefined : toldKey(event);
    report('quib:input', 'keyDown', { key: told, ...(presses && whatLiesThere(event)) }, time(event));
    if (told && windowKeys && opensWindow(event, isMac)) awaySince = time(event);
    // A page that also fills the screen with this key, such as a reader of e-books, would at once undo what the browser does.
    if (told && windowKeys && fillsScreen(event, isMac)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  addEventListener('keydown', hearFirst, first);
  // A PDF would get the letter even though its key was taken (seen in 156): Ctrl+T would clear the checkbox that has the focus.
  addEventListener(
    'keypress',
    (event) => {
      if (!event.isTrusted || !latest?.defaultPrevented) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    first,
  );
  globalThis.quibHearKey = (event) => {
    hearFirst(event);
    if (!event.defaultPrevented) hearLast(event);
  };
  addEventListener(
    'keyup',
    (event) => {
      correctTime(event);
      if (!event.isTrusted || releaseWaits(event) || event.keyCode < FIRST_SECRET_KEY) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      report('quib:secret-key', event.keyCode);
    },
    first,
  );
  // Handles each key after all other listeners, so that the page can use it first.
  function hearLast(event: KeyboardEvent): void {
    const isLeft = shortcuts && event.isTrusted && !event.defaultPrevented && !isKept(event);
    const meant = isLeft ? (keyToCommand(event) ?? habitualCommand(event, isMac)) : null;
    const command = isVoid(event, meant) ? null : meant;
    const isUsed =
      command === 'stop'
        ? escape.end() || document.querySelector(CLOSED_BY_ESCAPE) !== null
        : event.altKey && hasAccessKey(event.key);
    if (isLeft && !isVoid(event, null) && event.key === TOOLS_KEY)
      report('quib:input', 'keyDown', { key: toldKey(event) }, time(event));
    if (command && !isUsed) {
      if (command !== 'stop') event.preventDefault(); // Escape also closes whatever the page has open
      if (!isHeld(event, command)) {
        if (TAKES_KEYBOARD.has(command)) awaySince = time(event);
        report('quib:shortcut', command, time(event));
      }
    }
    const key = keyName(event).toLowerCase();
    const control = event.ctrlKey || event.metaKey;
    if (key === 'f10' && event.shiftKey && !control && !event.altKey) return; // opens the page's menu, which is ours
    const isEngines =
      (control ? ENGINE_KEYS : ENGINE_PLAIN_KEYS).has(key) ||
      (event.altKey && ENGINE_ALT_KEYS.has(key)) ||
      (event.shiftKey && (control ? ENGINE_SHIFT_KEYS.has(key) : key === 'escape')); // Shift+Escape opens the engine's task manager
    if (event.isTrusted && isEngines) event.preventDefault();
  }

  /**
   * Many fields stop all keys from bubbling, even those they do not use. The engine would then act on them: F5 reloads the whole window
   * with all its pages. So `hearLast` also listens wherever the event stops.
   */
  function hearWhereItEnds(event: KeyboardEvent): void {
    const over = new AbortController();
    const hear = (same: Event) => {
      if (same.cancelBubble) hearLast(same as KeyboardEvent);
    };
    for (const place of event.composedPath())
      for (const capture of [true, false])
        if (place !== window) place.addEventListener('keydown', hear, { capture, signal: over.signal });
    setTimeout(() => over.abort());
  }

  keepTypedOrder();
  reportWheel();
  zoomByWheel();
  hearKeysInEmptyPage();

  const hearPress = (event: MouseEvent) => {
    if (!event.isTrusted) return;
    if (isNavigationButton(event)) return event.preventDefault();
    isDragKnown = true;
    awaySince = 0; // a click here means that typing is for this page again
    pressed = time(event);
    report('quib:input', 'mouseDown', { button: event.button, ...whatLiesThere(event) }, time(event));
  };
  addEventListener('mousedown', hearPress, first);
  globalThis.quibHearPress = hearPress;
  addEventListener(
    'mousemove',
    ({ isTrusted, buttons }) => {
      if (buttons !== 0 && !isDragKnown && isTrusted) report('quib:drag-came');
      isDragKnown = buttons !== 0;
    },
    { capture: true, passive: true },
  );
  addEventListener('dragstart', ({ isTrusted }) => isTrusted && report('quib:dragged'), first);
  // The engine leaves the focus where the drag started, and the next letter would replace the text still selected there.
  addEventListener(
    'drop',
    (event) => {
      if (!event.isTrusted) return;
      awaySince = 0;
      pressed = time(event);
      // In a page without the keyboard, the engine would leave the focus on another field, which then swallows all letters.
      if (!document.hasFocus()) placeOf(event.composedPath()[0])?.focus({ preventScroll: true });
      report('quib:dropped', time(event));
    },
    first,
  );
  addEventListener(
    'mouseup',
    (event) => {
      isDragKnown = event.buttons !== 0;
      if (!event.isTrusted || !isNavigationButton(event) || !shortcuts) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (!isLate(event)) report('quib:mouse-nav', event.button);
    },
    first,
  );
  // Passive, since every touch scroll would otherwise wait for us.
  addEventListener(
    'touchstart',
    (event) => {
      if (event.isTrusted) report('quib:input', 'touchStart', whatLiesThere(event), time(event));
    },
    { capture: true, passive: true },
  );

  reportFocus();
  let told = 0;
  addEventListener('blur', ({ isTrusted }) => {
    if (!isTrusted || !awaySince || awaySince === told) return;
    told = awaySince;
    report('quib:typed-all');
  });
}

/** Frames that keep stealing the focus from each other would block the window. */
const MOST_A_SECOND = 20;

function reportFocus(): void {
  let count = 0;
  let isHeld = false;
  let last = false;
  const tell = (focused: boolean) => {
    last = focused;
    isHeld = count === MOST_A_SECOND;
    if (isHeld) return;
    if (count++ === 0)
      setTimeout(() => {
        count = 0;
        if (isHeld) tell(last);
      }, 1000);
    report('quib:focus', focused);
  };
  // Pages can fake these events, even hidden ones.
  addEventListener('focus', ({ isTrusted }) => isTrusted && tell(true));
  addEventListener('blur', ({ isTrusted }) => isTrusted && tell(false));
  // The previous document may have closed just as it lost the focus, without reporting it.
  if (document.hasFocus() || window.top === window) tell(document.hasFocus());
}

/** A page that was stopped before anything arrived has no element, and the engine sends keys only to elements. */
function hearKeysInEmptyPage(): void {
  const look = () => {
    if (document.readyState === 'complete' && !document.documentElement)
      document.append(document.createElement('html'));
  };
  document.addEventListener('readystatechange', look);
  look();
}

const WHEEL_MS = 250;

function reportWheel(): void {
  let toldAt = Number.NEGATIVE_INFINITY;
  addEventListener(
    'wheel',
    ({ isTrusted, timeStamp }) => {
      if (!isTrusted || timeStamp - toldAt < WHEEL_MS) return;
      toldAt = timeStamp;
      report('quib:wheel');
    },
    { capture: true, passive: true },
  );
}

/**
 * Treats Ctrl+wheel like the zoom keys; the engine would zoom the whole window. Wheel listeners make scrolling less smooth, so we add ours
 * only while Ctrl is down.
 */
function zoomByWheel(): void {
  let turned = 0;
  const turn = (event: WheelEvent) => {
    if (!event.ctrlKey) stop();
    if (!event.isTrusted || !event.ctrlKey || event.defaultPrevented) return;
    event.preventDefault();
    turned += event.deltaY;
    if (Math.abs(turned) < WHEEL_NOTCH) return;
    report('quib:wheel-zoom', turned < 0);
    turned = 0;
  };
  const start = () => addEventListener('wheel', turn, { passive: false });
  const stop = () => removeEventListener('wheel', turn);
  quibHost.on('quib:control', start); // the focus is in another document, where Ctrl was pressed
  addEventListener(
    'keydown',
    ({ key }) => {
      if (key === 'Control') start();
    },
    { capture: true, passive: true },
  );
  addEventListener(
    'keyup',
    ({ key }) => {
      if (key === 'Control') stop();
    },
    { capture: true, passive: true },
  );
  addEventListener('blur', stop);
}

/** Whether the key may be meant for a frame in the page that is just getting the focus. The one of a PDF is hidden from `window.length`. */
const isForNoField = (): boolean =>
  window.top === window &&
  (window.length > 0 || document.contentType === 'application/pdf') &&
  (document.activeElement ?? document.body) === document.body;

function toldKey(event: KeyboardEvent) {
  const { key, metaKey: meta, ctrlKey: control, shiftKey: shift, altKey: alt, repeat } = event;
  return { key: control || meta || alt ? keyName(event) : key, meta, control, shift, alt, repeat };
}

/** Whether the engine has just pressed something for this key with Alt: pages give such keys to their buttons. */
const hasAccessKey = (key: string): boolean => document.querySelector(`[accesskey="${CSS.escape(key)}" i]`) !== null;

/** The event's time on a clock that all documents share. */
const time = (event: Event): number => sharedTime(event.timeStamp);

const isNavigationButton = ({ button }: MouseEvent): boolean => button === 3 || button === 4;

function whatLiesThere(event: Event): FoundLink {
  for (const target of event.composedPath()) {
    if (!(target instanceof Element)) continue;
    if ((target instanceof HTMLAnchorElement || target instanceof HTMLAreaElement) && target.href)
      return { on: 'link', url: target.href, newTab: target.target === '_blank' };
    if (target.matches(CONTROLS)) return { on: 'control' };
  }
  const [target] = event.composedPath();
  const isPressable =
    target instanceof Element &&
    (getComputedStyle(target).cursor === 'pointer' || // pages make buttons of anything
      (target.localName.includes('-') && !target.shadowRoot)); // and custom elements may have a closed shadow root
  return { on: isPressable ? 'control' : 'content' };
}
