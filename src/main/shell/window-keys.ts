/** Keys that open, close and fill windows. On macOS the menu bar has them. */
import type { Contents, KeyPress } from '../../platform/index.ts';
import { createPrivateSessionId } from '../accounts/account-names.ts';
import type { ShellWindowContext } from './context.ts';

export function followWindowKeys(context: ShellWindowContext, page: Contents): void {
  if (process.platform === 'darwin') return;
  page.on('input', ({ type, key }) => {
    if (type === 'keyDown' && key && !key.repeat && !context.win.destroyed) run(context, key);
  });
}

function run({ shell, win, identity, profileState }: ShellWindowContext, { key, control, shift, alt, meta }: KeyPress): void {
  // Modifiers are joined in a fixed order and the key is lowercased, so Ctrl+Shift with "N" gives
  // "ctrl+shift+n". An additional modifier changes the name and matches nothing.
  const name = `${control ? 'ctrl+' : ''}${alt ? 'alt+' : ''}${meta ? 'meta+' : ''}${shift ? 'shift+' : ''}${key.toLowerCase()}`;
  if (name === 'f11') win.setFullscreen(!win.fullscreen);
  else if (name === 'ctrl+n') shell.openUnifiedShell({ forceNew: true, ...identity });
  else if (name === 'ctrl+shift+n') {
    // Without a `profileState`, no account id is passed, and `openUnifiedShell` falls back to the
    // account used last.
    shell.openUnifiedShell({ forceNew: true, privateSessionId: createPrivateSessionId(), ...(profileState && { privateAccountId: profileState.id }) });
  } else if (name === 'ctrl+shift+w') win.close();
}
