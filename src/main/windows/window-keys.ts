/** Keys that open, close and fill windows, and those that zoom the pages. On macOS the menu bar has them. */
import type { Contents, KeyPress } from '../../platform/index.ts';
import { resetZoom, stepZoom } from '../pages/index.ts';
import { WINDOW_KEYS } from '../../shared/keys.ts';
import { type ShellWindowContext, sendTypedTo } from '../shell/index.ts';
import { closeWindow } from './leaving.ts';
import { openNewWindow, openPrivateWindow } from './new-window.ts';

const OPEN = { 'new-window': openNewWindow, 'new-private-window': openPrivateWindow };
const DEVELOPER_KEYS = new Set(['ctrl+alt+i', 'ctrl+shift+i', 'f12']);
/** On some keyboards, "+" needs Shift. */
const ZOOM: Record<string, 1 | -1 | 0> = { 'ctrl++': 1, 'ctrl+shift++': 1, 'ctrl+=': 1, 'ctrl+-': -1, 'ctrl+0': 0 };

/** With this key, the engine itself would close the whole window. */
const ENGINE_KEY = 'ctrl+f4';
const ENGINE_MS = 1000;
/** When it was last pressed in a window. */
const pressedAt = new WeakMap<ShellWindowContext, number>();

/**
 * Whether the engine has just tried to close the window on its own. It does so if a page captures that key and doesn't use it, which
 * looks as if the user had wanted to close the window.
 */
export const isByEngine = (context: ShellWindowContext): boolean =>
  performance.now() - (pressedAt.get(context) ?? Number.NEGATIVE_INFINITY) < ENGINE_MS;

export function followWindowKeys(context: ShellWindowContext, page: Contents): void {
  if (process.platform === 'darwin') return;
  page.on('input', ({ type, key }) => {
    if (type === 'keyDown' && key && !key.repeat && !context.win.destroyed) run(context, page, key);
  });
}

function run(context: ShellWindowContext, page: Contents, { key, control, shift, alt, meta }: KeyPress): void {
  const { shell, win } = context;
  const name = `${control ? 'ctrl+' : ''}${alt ? 'alt+' : ''}${meta ? 'meta+' : ''}${shift ? 'shift+' : ''}${key.toLowerCase()}`;
  const zoom = ZOOM[name];
  if (zoom === 0) resetZoom(shell);
  else if (zoom) stepZoom(shell, zoom);
  else if (name === ENGINE_KEY) pressedAt.set(context, performance.now());
  else if (name === 'f11') win.setFullscreen(!win.fullscreen);
  else if (WINDOW_KEYS[name]) sendTypedTo(context, OPEN[WINDOW_KEYS[name]](context, { quiet: true }));
  else if (name === 'ctrl+shift+w') void closeWindow(shell, win);
  else if (DEVELOPER_KEYS.has(name) && page.kind !== 'chrome') void page.openDevTools().catch(() => {}); // the page is gone
}
