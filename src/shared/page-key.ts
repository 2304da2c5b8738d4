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
/** When it was pressed, so that keys of both ways can be put in order. */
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

/** What the keyboard can do to the field that has the caret, beside typing. */
const EDITS = { a: 'select-all', c: 'copy', v: 'paste', x: 'cut', y: 'redo', z: 'undo' } as const;
const CTRL = 2;
const META = 4;
const SHIFT = 8;

export function editOf({ key, modifiers }: Pick<PageKey, 'key' | 'modifiers'>) {
  const name = key.toLowerCase();
  const held = name === 'v' ? modifiers & ~SHIFT : modifiers; // Ctrl+Shift+V pastes the bare text
  return (held === CTRL || held === META) && Object.hasOwn(EDITS, name) ? EDITS[name as keyof typeof EDITS] : null;
}

/**
 * What another document has to hear for the same key. null for one that only this one can finish, such as half a letter, and for
 * those with which the main process does something wherever they are pressed: it would do it twice.
 */
export function passedOn(event: Pressed): PageKey | null {
  const { key, isComposing } = event;
  const passed = pageKey(event);
  const { modifiers } = passed;
  return isComposing ||
    (modifiers > 0 && modifiers !== SHIFT && !editOf(passed)) ||
    /^(F\d+|Dead|Process|Unidentified|Shift|Control|Alt|AltGraph|Meta)$/.test(key)
    ? null
    : passed;
}

/** The same key for another document, whatever it does there. */
export function pageKey(event: Pressed): PageKey {
  const { key, code, keyCode, location, repeat, ctrlKey, altKey, metaKey, shiftKey } = event;
  const isThirdLevel = event.getModifierState('AltGraph'); // its letters come with Ctrl and Alt on some keyboards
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

/** The left side of the keyboard, where only keys like Shift lie. So a shortcut that is pressed again can say that it was kept. */
export const KEPT_LOCATION = 1;

/** A shortcut that was pressed before anybody could hear it. However late it is heard then, it counts. */
export const keptShortcut = (event: Pressed): PageKey => ({ ...pageKey(event), location: KEPT_LOCATION });
export const wasKept = ({ location }: Pick<Pressed, 'location'>): boolean => location === KEPT_LOCATION;

export const isLetter = ({ text }: PageKey): boolean => text !== undefined && text !== '\r';

/** Whether the key begins a text. The first such key opens the address field; keys before it were for nobody. */
export const beginsText = (key: PageKey): boolean => /^\S$/u.test(key.text ?? '') || editOf(key) === 'paste';

/** For a text that came without a key for each letter. */
export const letterKey = (text: string): PageKey => ({
  key: text,
  code: '',
  location: 0,
  modifiers: 0,
  autoRepeat: false,
  windowsVirtualKeyCode: 0,
  text,
});
