/** Where the right button was pressed, in a page or in a field of the chrome page, which draws the menu. */
import type { Contents, ContextMenu } from '../../platform/index.ts';
import type { ContextMenuParams } from '../../shared/bridge/pages.ts';
import type { PasswordSuggestion } from '../../shared/records.ts';
import { type ShellWindowContext, tell } from '../shell/index.ts';
import { pageZoom } from './zoom.ts';

/** The chrome page's own menu: only where there is text to work on. */
export function followChromeMenu({ win }: ShellWindowContext): void {
  win.contents.on('context-menu', (menu) => {
    if (!menu.editable && !menu.selectionText) return;
    tell(win, 'vantle:context-menu', {
      ...shown(menu),
      linkURL: '',
      srcURL: '',
      mediaType: 'none',
      chromeOwned: true,
    });
  });
}

export function followPageMenu(context: ShellWindowContext, guest: Contents): void {
  const { shell, win } = context;
  let latest = 0;
  const send = (menu: ContextMenu, suggestion?: PasswordSuggestion | null) => {
    if (guest.destroyed) return;
    tell(win, 'vantle:context-menu', {
      ...shown(menu),
      webContentsId: guest.id,
      zoom: pageZoom(shell),
      ...(suggestion ? { passwordGenerationSuggestion: suggestion } : {}),
    });
  };
  guest.on('context-menu', async (menu) => {
    const mine = ++latest;
    const suggest = shell.capabilities.find((capability) => capability.suggestPassword)?.suggestPassword;
    if (menu.formControlType !== 'input-password' || !suggest) return send(menu);
    const suggestion = await suggest(context, guest, menu).catch(() => null);
    if (mine === latest) send(menu, suggestion);
  });
}

const shown = (menu: ContextMenu): ContextMenuParams => ({
  x: menu.x,
  y: menu.y,
  linkURL: menu.linkURL,
  srcURL: menu.srcURL,
  mediaType: menu.mediaType,
  editFlags: menu.editFlags,
  misspelledWord: menu.misspelledWord,
  dictionarySuggestions: menu.dictionarySuggestions,
  selectionText: menu.selectionText,
  menuSourceType: menu.menuSourceType,
});
