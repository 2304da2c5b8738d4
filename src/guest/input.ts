/** Keys and clicks of the user. Only events that the engine vouches for count. Shortcuts never reach the page, except for those of Back and Forward. */

import type { FoundLink } from '../shared/guest-reports.ts';
import { habitualCommand, keyToCommand, opensWindow, PAGES_FIRST, TAKES_KEYBOARD } from '../shared/keys.ts';
import { beginsText, letterKey, passedOn, wasKept } from '../shared/page-key.ts';
import { pastTime, sharedTime } from '../shared/press-time.ts';
import { report } from './report.ts';
import { keepTypedOrder, noteTyped, takeTypedSince } from './typed-order.ts';

/**
 * Keys with Ctrl that would make the engine's own window do something. The page may still use them. "0" is not among them: should the wheel
 * have zoomed the whole window, it has its size back with that.
 */
const ENGINE_KEYS = new Set([...'nosuhegqjptwrfd+=-123456789', 'tab', 'f4', 'f5', 'pageup', 'pagedown']);
/** Further ones with Ctrl and Shift; without Shift they edit text. */
const ENGINE_SHIFT_KEYS = new Set(['a', 'b', 'c', 'i', 'delete']);
/** With Alt they open a menu of the engine's own, in which one could uninstall the browser. */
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

/** Even on a busy machine the keyboard takes no longer to move on, so keys are passed on for this long. */
const TYPES_AHEAD_MS = 5000;

/** A key of the browser that is heard later counts no more: the page was hanging, and the user has long gone on. */
const LATE_MS = 1000;

const isMac = navigator.platform.startsWith('Mac');

/** Pixels that one notch of a wheel scrolls at least; touchpads send many small ones. */
const WHEEL_NOTCH = 50;

/** A field in the start page. What is written there is for the browser's own field, which knows addresses and has suggestions. */
const ADDRESS_FIELD = 'input[data-address-field]';

/** `windowKeys`: Ctrl+N opens a window, also where the browser's other shortcuts are not heard here. */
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
   * Since when what is typed here is for another place, such as the address field or another tab; 0 while it is for this page. Until the
   * keyboard has moved, letters may still arrive here, and once more when the engine moves it back and forth. We are told once it is this
   * page's turn again, and get back the letters that came too late.
   */
  let awaySince = 0;
  /** When somebody pressed the mouse in this document last. */
  let pressed = 0;
  /** A shortcut was heard too late. Keys pressed before this time were meant for what the shortcut would have shown, and do nothing. */
  let deafUntil = 0;
  const isLate = ({ timeStamp }: Event) => performance.now() - timeStamp > LATE_MS;
  const isVoid = (event: KeyboardEvent) => isLate(event) && !wasKept(event);
  const isForAddress = ({ target }: Event) => shortcuts && isService && (target as Element).matches?.(ADDRESS_FIELD);
  const askForField = (event: Event) => {
    report('quib:shortcut', 'focus-omni', time(event));
    awaySince = time(event);
  };
  // Text that came without a key for each letter: pasted by mouse, dragged there, or put together from several keys.
  addEventListener('input', (event) => {
    const field = event.target as HTMLInputElement;
    if (!event.isTrusted || (event as InputEvent).isComposing || !isForAddress(event) || !field.value.trim()) return;
    askForField(event);
    for (const letter of field.value.trim()) report('quib:typed', { key: letterKey(letter), time: time(event) });
    field.value = '';
  });
  quibHost.on('quib:keep-keys', (closed) => {
    // or the user has gone on to yet another place since
    if (Number(closed) > pastTime(awaySince)) awaySince = 0;
  });
  quibHost.on('quib:send-keys', (since) => {
    if (Number(since) < pastTime(pressed)) return; // the user has come back here since
    awaySince = Math.max(pastTime(awaySince), Number(since));
    const own = Number(since) - sharedTime(0); // by this document's clock
    for (const { key, time } of takeTypedSince(own)) report('quib:typed', { key, time: sharedTime(time) });
  });
  addEventListener(
    'keydown',
    (event) => {
      removeEventListener('keydown', hearLast); // so that `hearLast` comes after the page's newer listeners
      addEventListener('keydown', hearLast);
      if (!event.isTrusted || event.key === 'Unidentified') return; // "Unidentified" carries an editing command of ours
      const { key, metaKey: meta, ctrlKey: control, shiftKey: shift, altKey: alt, repeat } = event;
      if (control || meta || alt || /^(F\d+|Browser.+)$/.test(key)) hearWhereItEnds(event);
      const command = shortcuts ? keyToCommand(event) : null;
      if (event.timeStamp < deafUntil || (command && isVoid(event))) {
        event.preventDefault();
        event.stopImmediatePropagation();
        deafUntil = Math.max(deafUntil, performance.now());
        return;
      }
      if (command && !PAGES_FIRST.has(command)) {
        event.preventDefault();
        event.stopImmediatePropagation();
        report('quib:shortcut', command, time(event), wasKept(event));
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
      if (passed && isForNoField()) report('quib:strayed', { key: passed, time: time(event) });
      noteTyped(event);
      if (isLate(event) && (control || meta || alt || /^(F\d+|Escape)$/.test(key))) return; // the window's keys
      const presses = key === 'Enter' || key === ' ';
      const details = { key: { key, meta, control, shift, alt, repeat }, ...(presses && whatLiesThere(event)) };
      report('quib:input', 'keyDown', details, time(event));
      if (windowKeys && opensWindow(event, isMac)) awaySince = time(event);
    },
    first,
  );
  // Hears each key after all others, so that a page that uses the key has had it.
  function hearLast(event: KeyboardEvent): void {
    const isLeft = shortcuts && event.isTrusted && !event.defaultPrevented && !isVoid(event);
    const command = isLeft ? (keyToCommand(event) ?? habitualCommand(event, isMac)) : null;
    if (command) {
      if (command !== 'stop') event.preventDefault(); // Escape also closes what the page has open
      if (TAKES_KEYBOARD.has(command)) awaySince = time(event);
      report('quib:shortcut', command, time(event), wasKept(event));
    }
    const key = event.key.toLowerCase();
    const control = event.ctrlKey || event.metaKey;
    if (key === 'f10' && event.shiftKey && !control && !event.altKey) return; // opens the page's menu, which is ours
    const isEngines =
      (control ? ENGINE_KEYS : ENGINE_PLAIN_KEYS).has(key) ||
      (event.altKey && ENGINE_ALT_KEYS.has(key)) ||
      (event.shiftKey && (control ? ENGINE_SHIFT_KEYS.has(key) : key === 'escape')); // Shift+Escape shows its own task manager
    if (event.isTrusted && isEngines) event.preventDefault();
  }

  /**
   * Many fields keep their keys from the rest of the page, though they do not use them all. The engine would carry out such a key: F5 loads
   * the whole window anew, and all pages with it. So `hearLast` hears it from the element where it ends.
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
  zoomByWheel();
  hearKeysInEmptyPage();

  addEventListener(
    'mousedown',
    (event) => {
      if (!event.isTrusted) return;
      if (isNavigationButton(event)) return event.preventDefault();
      awaySince = 0; // whoever presses here means this page again
      pressed = time(event);
      report('quib:input', 'mouseDown', { button: event.button, ...whatLiesThere(event) }, time(event));
    },
    first,
  );
  // The engine leaves the keyboard where the drag began, and the next letter would replace what is still selected there.
  addEventListener(
    'drop',
    (event) => {
      if (!event.isTrusted) return;
      awaySince = 0;
      pressed = time(event);
      report('quib:dropped', time(event));
    },
    first,
  );
  addEventListener(
    'mouseup',
    (event) => {
      if (!event.isTrusted || !isNavigationButton(event) || !shortcuts) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (!isLate(event)) quibHost.send('quib:mouse-nav', event.button);
    },
    first,
  );
  // Passive, or every touch scroll would wait for us.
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

/** Frames that take the keyboard from each other without end would keep the window from everything else. */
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
  // A page can make such events itself, also one that nobody sees.
  addEventListener('focus', ({ isTrusted }) => isTrusted && tell(true));
  addEventListener('blur', ({ isTrusted }) => isTrusted && tell(false));
  // The document before may have gone just as the keyboard left it, and told nobody.
  if (document.hasFocus() || window.top === window) tell(document.hasFocus());
}

/** A page that was stopped before anything of it came has no element, and the engine gives keys to elements only. */
function hearKeysInEmptyPage(): void {
  const look = () => {
    if (document.readyState === 'complete' && !document.documentElement)
      document.append(document.createElement('html'));
  };
  document.addEventListener('readystatechange', look);
  look();
}

/**
 * The wheel with Ctrl counts as the keys that zoom; the engine would zoom the whole window. Pages scroll less smoothly while
 * somebody listens for the wheel, so nobody does until Ctrl is down.
 */
function zoomByWheel(): void {
  let turned = 0;
  const turn = (event: WheelEvent) => {
    if (!event.ctrlKey) stop();
    if (!event.isTrusted || !event.ctrlKey || event.defaultPrevented) return;
    event.preventDefault();
    turned += event.deltaY;
    if (Math.abs(turned) < WHEEL_NOTCH) return;
    const key = { key: turned < 0 ? '+' : '-', meta: false, control: true, shift: false, alt: false, repeat: false };
    report('quib:input', 'keyDown', { key }, time(event));
    turned = 0;
  };
  const start = () => addEventListener('wheel', turn, { passive: false });
  const stop = () => removeEventListener('wheel', turn);
  quibHost.on('quib:control', start); // another document has the keyboard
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

/** Such a key may have been meant for a frame in the page, to which the keyboard is still on its way. */
const isForNoField = (): boolean =>
  window.top === window && window.length > 0 && (document.activeElement ?? document.body) === document.body;

/** When the event happened, by a clock that all documents share. */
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
      (target.localName.includes('-') && !target.shadowRoot)); // and nobody sees into some elements of theirs
  return { on: isPressable ? 'control' : 'content' };
}
