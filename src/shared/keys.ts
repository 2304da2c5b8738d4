/** The shortcuts of commands, in the frame and in pages. Those for zoom are in `src/main/windows/window-keys.ts`. */
export type ShortcutKey = Named & { metaKey: boolean; ctrlKey: boolean; shiftKey: boolean };
type Named = { key: string; keyCode?: number };

/** Signs that are letters in other scripts, by their key codes. */
const SIGNS: Record<number, string> = { 187: '=', 188: ',', 189: '-', 219: '[', 220: '\\', 221: ']' };

/**
 * What a key is called in shortcuts, while the keyboard writes another script, too: Ctrl+W is Ctrl+Ц in Russian and Ctrl+' in Hebrew. The engine
 * goes by the same codes, and would close the whole window.
 */
export function keyName({ key, keyCode = 0 }: Named): string {
  if ([...key].length !== 1 || /[\p{Script=Latin}\d]/u.test(key)) return key;
  if (keyCode >= 65 && keyCode <= 90) return String.fromCharCode(keyCode).toLowerCase();
  return (/[^\0-\x7f]/.test(key) && SIGNS[keyCode]) || key;
}

const WITH_SHIFT: Record<string, string> = {
  t: 'reopen-closed-tab',
  tab: 'prev-tab',
  '[': 'prev-tab',
  ']': 'next-tab',
  // With Shift held, most keyboards report braces.
  '{': 'prev-tab',
  '}': 'next-tab',
  h: 'hibernate-others',
  m: 'show-tab-in-window',
  escape: 'toggle-task-manager',
};

const PLAIN: Record<string, string> = {
  '\\': 'toggle-sidebar-side',
  k: 'command-palette',
  ',': 'open-settings',
  p: 'print',
  j: 'open-feedback',
  f: 'find',
  d: 'split',
  t: 'new-tab',
  tab: 'next-tab',
  w: 'close-tab',
  l: 'focus-omni',
  r: 'reload',
  '[': 'back',
  ']': 'forward',
};

export function keyToCommand(press: ShortcutKey): string | null {
  const { metaKey, ctrlKey, shiftKey } = press;
  if (!metaKey && !ctrlKey) return null;
  const name = keyName(press).toLowerCase();
  const table = shiftKey ? WITH_SHIFT : PLAIN;
  if (!Object.hasOwn(table, name)) return null;
  if (name === 'f' && metaKey && ctrlKey) return 'fullscreen';
  return table[name] ?? null;
}

/**
 * Editors indent lines with these keys, and going back would lose the text. So the page gets them first, and the browser only if the page
 * does not use them. All other shortcuts belong to the browser alone.
 */
export const PAGES_FIRST: ReadonlySet<string> = new Set(['back', 'forward']);

/** Carried out again and again while their keys are held. Others are not: a key held a moment too long would close several tabs. */
const REPEATED: ReadonlySet<string> = new Set(['next-tab', 'prev-tab', 'stop']);
export const isHeld = ({ repeat }: { repeat: boolean }, command: string): boolean => repeat && !REPEATED.has(command);

/** After these, what the user types is no longer meant for the page where they were pressed. */
export const TAKES_KEYBOARD: ReadonlySet<string> = new Set([
  'command-palette',
  'find',
  'focus-omni',
  'split',
  'new-tab',
  'close-tab',
  'reopen-closed-tab',
  'next-tab',
  'prev-tab',
]);

export const OPENS_PALETTE: ReadonlySet<string> = new Set(['command-palette', 'focus-omni']);

/** Keys that open a window, handled by the main process. What is typed after them is meant for that window. */
export const WINDOW_KEYS: Record<string, 'new-window' | 'new-private-window'> = {
  'ctrl+n': 'new-window',
  'ctrl+shift+n': 'new-private-window',
};

/** A command's first key, shown next to its name. */
export function shortcutOf(command: string, isMac: boolean): { key: string; shift: boolean } | undefined {
  for (const [keys, name] of Object.entries(WINDOW_KEYS))
    if (name === command) return { key: keys.split('+').at(-1)!, shift: keys.includes('shift') };
  for (const table of [PLAIN, WITH_SHIFT])
    for (const [key, name] of Object.entries(table)) if (name === command) return { key, shift: table === WITH_SHIFT };
  const habit = Object.entries(isMac ? {} : HABITS).find(([keys, name]) => name === command && /^ctrl\+.$/.test(keys));
  return habit && { key: habit[0].at(-1)!, shift: false };
}

const HABITS: Record<string, string> = {
  f5: 'reload',
  'ctrl+f5': 'hard-reload',
  'ctrl+shift+r': 'hard-reload',
  f6: 'focus-omni',
  'alt+d': 'focus-omni',
  'ctrl+h': 'toggle-history',
  'ctrl+s': 'download-file',
  escape: 'stop',
  'alt+arrowleft': 'back',
  'alt+arrowright': 'forward',
  'alt+home': 'go-home',
  'ctrl+pagedown': 'next-tab',
  'ctrl+pageup': 'prev-tab',
  'ctrl+f4': 'close-tab',
};

export const shortcutCommands = (): string[] => [WITH_SHIFT, PLAIN, HABITS].flatMap((table) => Object.values(table));

type Press = ShortcutKey & { altKey: boolean };

/**
 * Additional keys that people on Linux and Windows are used to. If a page uses one itself, the page gets it. On a Mac, some of them move
 * the caret.
 */
export const habitualCommand = (press: Press, isMac: boolean): string | null => named(HABITS, press, isMac);

export const opensWindow = (press: Press, isMac: boolean): boolean => named(WINDOW_KEYS, press, isMac) !== null;
export const fillsScreen = (press: Press, isMac: boolean): boolean =>
  named({ f11: 'fullscreen' }, press, isMac) !== null;

function named(table: Record<string, string>, press: Press, isMac: boolean): string | null {
  const { metaKey, ctrlKey, shiftKey, altKey } = press;
  if (isMac || metaKey) return null;
  const name = `${ctrlKey ? 'ctrl+' : ''}${altKey ? 'alt+' : ''}${shiftKey ? 'shift+' : ''}${keyName(press).toLowerCase()}`;
  return (Object.hasOwn(table, name) && table[name]) || null;
}

/** The back and forward buttons of a mouse, by the numbers that pages see. */
export function mouseButtonToCommand(button: number): string | null {
  if (button === 3) return 'back';
  return button === 4 ? 'forward' : null;
}
