import { keyName } from './keys.ts';

/** A key on its way from one document to another: from the frame to a visited page, or back to the address field. */
export type PageKey = {
  key: string;
  code: string;
  location: number;
  modifiers: number;
  autoRepeat: boolean;
  windowsVirtualKeyCode: number;
  text?: string;
};
/** When it was pressed, so that keys arriving by different paths can be put in order. */
export type TimedKey = { key: PageKey; time: number };

export type Pressed = Omit<PageKey, 'modifiers' | 'autoRepeat' | 'windowsVirtualKeyCode' | 'text'> & {
  keyCode: number;
  repeat: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  isComposing: boolean;
  getModifierState(name: string): boolean;
};

/** Keyboard actions on the focused field other than typing. */
const EDITS = { a: 'select-all', c: 'copy', v: 'paste', x: 'cut', y: 'redo', z: 'undo' } as const;
const CTRL = 2;
const META = 4;
const SHIFT = 8;

export function editOf({ key, modifiers }: Pick<PageKey, 'key' | 'modifiers'>) {
  const name = key.toLowerCase();
  const held = name === 'v' ? modifiers & ~SHIFT : modifiers; // Ctrl+Shift+V pastes plain text
  return (held === CTRL || held === META) && Object.hasOwn(EDITS, name) ? EDITS[name as keyof typeof EDITS] : null;
}

/**
 * The same key as another document should receive it. Null for keys that only this document can complete, such as half a character, and for
 * those that the main process handles wherever they are pressed: it would do so twice.
 */
export function passedOn(event: Pressed): PageKey | null {
  const passed = pageKey(event);
  return event.isComposing || !isPassedOn(passed) ? null : passed;
}

const isPassedOn = ({ key, modifiers }: PageKey): boolean =>
  (modifiers === 0 || modifiers === SHIFT || editOf({ key, modifiers }) !== null) &&
  !/^(F\d+|Dead|Process|Unidentified|Shift|Control|Alt|AltGraph|Meta)$/.test(key);

/**
 * A key that a page passes on. A page whose process was taken over may say anything, and whoever gets the key presses it. Null if it is not
 * one that `passedOn` returns.
 */
export function readTyped({ key: said, time }: TimedKey): TimedKey | null {
  const key: PageKey = {
    key: String(said.key),
    code: String(said.code),
    location: Number(said.location),
    modifiers: Number(said.modifiers),
    autoRepeat: said.autoRepeat === true,
    windowsVirtualKeyCode: Number(said.windowsVirtualKeyCode),
  };
  if (said.text === (key.key === 'Enter' ? '\r' : key.key) && [...said.text].length === 1) key.text = said.text;
  return isPassedOn(key) ? { key, time: Number(time) } : null;
}

/** The same key for another document, whatever it does there. */
export function pageKey(event: Pressed): PageKey {
  const { code, keyCode, location, repeat, ctrlKey, altKey, metaKey, shiftKey } = event;
  const isThirdLevel = event.getModifierState('AltGraph'); // its characters arrive with Ctrl and Alt on some keyboards
  const key = (ctrlKey || metaKey) && !isThirdLevel ? keyName(event) : event.key;
  const modifiers = isThirdLevel ? 0 : +altKey + CTRL * +ctrlKey + META * +metaKey + SHIFT * +shiftKey;
  const isText = [...key].length === 1 && (modifiers === 0 || modifiers === SHIFT);
  const text = key === 'Enter' ? '\r' : isText ? key : undefined;
  return {
    key,
    code,
    location,
    modifiers,
    autoRepeat: repeat,
    windowsVirtualKeyCode: keyCode,
    ...(text && { text }),
  };
}

/** The right side, for keys that another document has passed on. Their time is that of the press, and keys pressed later may be here already. */
export const PASSED_LOCATION = 2;
/** The left side, for keys that a document has received late and that are pressed again. Keyboards have only modifiers on either side. */
export const LATE_LOCATION = 1;

/** Whether the key has not come straight from the keyboard. */
export const isPassed = ({ key, location }: Pick<Pressed, 'key' | 'location'>): boolean =>
  (location === PASSED_LOCATION || location === LATE_LOCATION) && !MODIFIERS.has(key);

/** When the last key was pressed or released here. */
let latest = 0;

type Heard = Pick<Pressed, 'key' | 'location'> & { isTrusted: boolean; timeStamp: number };

/**
 * Some input methods give a key the time of an earlier press (seen with fcitx 5 in 156). Keys that come straight from the keyboard arrive in
 * order, so one that is older than the last has the wrong time. Must hear each key before anyone asks for its time.
 */
export function correctTime(event: Heard): void {
  if (!event.isTrusted || isPassed(event)) return;
  if (event.timeStamp < latest) Object.defineProperty(event, 'timeStamp', { value: performance.now() });
  latest = event.timeStamp;
}

/** Keys that are part of typing the next letter. */
export const MODIFIERS: ReadonlySet<string> = new Set(['Shift', 'AltGraph', 'CapsLock', 'Control', 'Alt', 'Meta']);

const NO_ACTION: ReadonlySet<string> = new Set(['Escape', 'Shift', 'Control', 'Alt', 'Meta', 'CapsLock', 'Tab']);

/** Whether pressing the key can mean that the user wants the page to do something. */
export const isActivating = ({ key, meta, control }: { key: string; meta: boolean; control: boolean }): boolean =>
  !meta && !control && !NO_ACTION.has(key);

export const isLetter = ({ text }: PageKey): boolean => text !== undefined && text !== '\r';

/** Whether the key starts a text. The first such key opens the address field; keys before it have no target. */
export const beginsText = (key: PageKey): boolean => /^\S$/u.test(key.text ?? '') || editOf(key) === 'paste';

/** For text that arrived without a key press for each character. */
export const letterKey = (text: string): PageKey => ({
  key: text,
  code: '',
  location: 0,
  modifiers: 0,
  autoRepeat: false,
  windowsVirtualKeyCode: 0,
  text,
});
