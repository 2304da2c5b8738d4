/** Fills a small window: title row, what the main process wrote, and the way to it. */
import { careFrom } from '../../shared/care.ts';
import { habitualCommand, keyName, keyToCommand, TAKES_KEYBOARD } from '../../shared/keys.ts';
import { correctTime, pageKey, passedOn, type TimedKey } from '../../shared/page-key.ts';
import { type PageScripts, SMALL_WINDOW, type SmallWindowScript } from '../../shared/page-scripts.ts';
import { TextElsewhere } from '../../shared/text-elsewhere.ts';
import { sharedTime } from '../../shared/press-time.ts';
import { reportDragPlaces } from '../drag-places.ts';
import { installHost } from '../host.ts';

/** Shortcuts of text fields, the only ones of the engine's that we allow here. */
const EDITS = ['a', 'c', 'v', 'x', 'y', 'z', 'ArrowLeft', 'ArrowRight', 'Backspace', 'Delete', 'Home', 'End'];

const run: PageScripts['small-window'] = ({ title, body, style, theme, manner, isAwaited, asksToClose }) => {
  installHost();
  reportDragPlaces();
  const send: Parameters<SmallWindowScript>[0] = (channel, ...args) => quibHost.send(SMALL_WINDOW, channel, ...args);
  const on: Parameters<SmallWindowScript>[1] = (channel, listener) =>
    void quibHost.on(SMALL_WINDOW, (called, ...args) => {
      if (called === channel) listener(...args);
    });
  for (const type of ['keydown', 'keyup'] as const) addEventListener(type, correctTime, true);
  if (asksToClose) addEventListener('beforeunload', (event) => event.preventDefault());
  if (manner === 'quiet') passKeys((key) => send('typed', key));
  if (manner === 'beside') passText((key) => send('typed', key), isAwaited);
  addEventListener('keydown', (event) => {
    const control = event.ctrlKey || event.metaKey;
    // With Shift, these two open the engine's settings and its task manager.
    const isEngines = event.shiftKey && (event.key === 'Delete' || event.key === 'Escape');
    const isEdit = control && !event.altKey && !isEngines && EDITS.includes(keyName(event));
    if (event.ctrlKey && keyName(event) === 'w') send('close-window');
    const isMenus = event.altKey && /^[ef]$/i.test(keyName(event)); // the engine's own
    if (/^F\d+$/.test(event.key) || isEngines || isMenus || (control && !isEdit)) event.preventDefault();
  });
  addEventListener(
    'pointerup',
    ({ button, screenX, screenY }) => button === 0 && send('pressed', { x: screenX, y: screenY }),
    true,
  );
  addEventListener('contextmenu', (event) => {
    if (!(event.target as Element).matches?.('input, textarea')) event.preventDefault();
  });

  const color = make('meta', { name: 'theme-color' });
  const paint = (now: unknown) => {
    document.documentElement.dataset.theme = String(now);
    color.content = now === 'dark' ? '#151318' : '#ffffff';
  };
  on('theme', paint);
  const fill = () => {
    const policy = trustedTypes.createPolicy('small-window', { createHTML: (text) => text });
    document.title = title;
    document.documentElement.lang = 'en';
    paint(theme);
    document.head.append(make('style', { textContent: style }), color);
    const close = make('button', { id: 'close', type: 'button', tabIndex: -1, ariaLabel: 'Close' });
    close.onclick = () => send('close-window');
    const row = make('header', {});
    row.append(make('h1', { textContent: title }), close);
    document.body.replaceChildren(row, make('main', { innerHTML: policy.createHTML(body) }));
  };
  return (script) =>
    document.addEventListener('DOMContentLoaded', () => {
      fill();
      script(send, on);
    });
};
export default run;

/** Passes keys on to where the user was typing, until the user clicks this window. */
function passKeys(send: (key: TimedKey) => void): void {
  const pass = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    const key = passedOn(event);
    if (key) send({ key, time: sharedTime(event.timeStamp) });
  };
  const stop = () => removeEventListener('keydown', pass, true);
  addEventListener('keydown', pass, true);
  addEventListener('blur', stop);
  addEventListener('pointerdown', stop, true);
}

/**
 * Passes on text meant for another place: the window may have opened while the user was typing, just before the first letter, or just
 * before the shortcut for that place.
 */
function passText(send: (key: TimedKey) => void, isAwaited: boolean): void {
  let isMeant = (_pressedAt: number): boolean => isAwaited;
  if (!isAwaited)
    requestAnimationFrame((shownAt) => {
      isMeant = careFrom(shownAt);
    });
  const text = new TextElsewhere((pressedAt) => isMeant(pressedAt));
  const pass = (event: KeyboardEvent) => {
    const command = keyToCommand(event) ?? habitualCommand(event, navigator.platform.startsWith('Mac'));
    const leads = command !== null && TAKES_KEYBOARD.has(command);
    if (leads) text.go(event.timeStamp);
    const isInField = (event.target as Element).matches?.('input, textarea');
    const key = leads ? pageKey(event) : text.take(event, isInField);
    if (!key) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    send({ key, time: sharedTime(event.timeStamp) });
  };
  addEventListener('keydown', pass, true);
  addEventListener('pointerdown', () => text.end(), true);
}

/** Missing from TypeScript's DOM types. */
declare const trustedTypes: {
  createPolicy(name: string, rules: { createHTML(text: string): string }): { createHTML(text: string): string };
};

const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, fields: Partial<HTMLElementTagNameMap[Tag]>) =>
  Object.assign(document.createElement(tag), fields);
