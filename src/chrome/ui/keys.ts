/** Shortcuts as they are written on this system: "Ctrl+Shift+T" here, "⇧⌘T" on a Mac. */
import { shortcutOf } from '../../shared/keys.ts';

export const isMac = navigator.platform.toLowerCase().includes('mac');

export function chord(key: string, shift = false): string {
  const name = key.charAt(0).toUpperCase() + key.slice(1);
  return isMac ? `${shift ? '⇧' : ''}⌘${name}` : `Ctrl+${shift ? 'Shift+' : ''}${name}`;
}

/** Other keys do the same, but pages may use those for themselves. */
const ARROWS: Record<string, string> = { back: 'Alt+Left', forward: 'Alt+Right' };

export function keysOf(command: string): string | undefined {
  if (!isMac && ARROWS[command]) return ARROWS[command];
  const shortcut = shortcutOf(command, isMac);
  return shortcut && chord(shortcut.key, shortcut.shift);
}

/** A tooltip that includes the shortcut. */
export function withKeys(text: string, command: string): string {
  const keys = keysOf(command);
  return keys ? `${text}  (${keys})` : text;
}
