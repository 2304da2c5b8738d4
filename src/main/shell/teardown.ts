/** What remains to be done when a window closes: saving its position, and whatever the capabilities keep of it. */
import type { ShellWindowContext } from './context.ts';
import { saveLayout } from './layouts.ts';
import { tell } from './tell.ts';

/** The window still exists and can be read. */
export function whenClosing(context: ShellWindowContext, crashed: boolean): void {
  const { shell, isPrivate, localId } = context;
  const { state, windows } = shell;
  if (state.shellLayoutQuitting || context.identityLayoutRestoring()) return;
  // Includes this window, so that an identity's last window reopens where it was.
  if (!isPrivate) saveLayout(shell, localId, windows.ofIdentity(localId).length > 1);
  if (!crashed) shell.eachCapability((capability) => capability.windowClosing?.(context));
}

/** The window is gone and no longer counts as open. */
export function whenClosed(context: ShellWindowContext): void {
  const { shell, win, isPrivate, localId } = context;
  const { state, windows } = shell;
  context.disposables.dispose(); // leaves the registries before anything queries them
  if (
    !state.shellLayoutQuitting &&
    !context.identityLayoutRestoring() &&
    !isPrivate &&
    windows.ofIdentity(localId).length > 0
  ) {
    saveLayout(shell, localId);
  }
  shell.eachCapability((capability) => capability.windowClosed?.(context));
  for (const other of windows.all()) tell(other, 'vantle:state', { primaryWindow: windows.isPrimary(other) });
  if (state.shellWin === win) state.shellWin = windows.all().at(-1) ?? null;
}
