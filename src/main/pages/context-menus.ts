/** Where the right button was pressed, in a page or in a field of the chrome page, which draws the menu. */
import type { Contents, ContextMenu } from '../../platform/index.ts';
import type { ContextMenuParams } from '../../shared/bridge/pages.ts';
import type { PasswordSuggestion } from '../../shared/records.ts';
import { type ShellWindowContext, tell } from '../shell/index.ts';
import { type Misspelled, misspelled } from '../spelling/index.ts';
import { pageZoom } from './zoom.ts';

/** The chrome page's own context menu, only where there is text to work on. */
export function followChromeMenu({ shell, win }: ShellWindowContext): void {
  win.contents.on('context-menu', async (menu) => {
    if (!menu.editable && !menu.selectionText) return;
    tell(win, 'vantle:context-menu', {
      ...shown(menu, await misspelled(shell, menu.typed)),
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
  let opening = Promise.resolve();
  const send = (menu: ContextMenu, spelled: Misspelled, suggestion: PasswordSuggestion | null = null) => {
    if (guest.destroyed) return;
    tell(win, 'vantle:context-menu', {
      ...shown(menu, spelled),
      webContentsId: guest.id,
      zoom: pageZoom(shell),
      ...(suggestion ? { passwordGenerationSuggestion: suggestion } : {}),
    });
  };
  const open = async (menu: ContextMenu) => {
    const mine = ++latest;
    const suggest = shell.capabilities.find((capability) => capability.suggestPassword)?.suggestPassword;
    const spelled = await misspelled(shell, menu.typed);
    const isPassword = menu.formControlType === 'input-password';
    const suggestion = isPassword && suggest ? await suggest(context, guest, menu).catch(() => null) : null;
    if (mine === latest) send(menu, spelled, suggestion);
  };
  guest.on('context-menu', (menu) => {
    void guest.send('quib:menu-opens', true);
    opening = open(menu);
  });
  guest.on('menu-press', async (place) => {
    await opening;
    tell(win, 'vantle:menu-press', { ...place, webContentsId: guest.id, zoom: pageZoom(shell) });
  });
}

const shown = (menu: ContextMenu, spelled: Misspelled): ContextMenuParams => ({
  x: menu.x,
  y: menu.y,
  linkURL: menu.linkURL,
  srcURL: menu.srcURL,
  mediaType: menu.mediaType,
  editFlags: menu.editFlags,
  ...spelled,
  selectionText: menu.selectionText,
  inField: menu.editable || menu.formControlType !== 'none',
  menuSourceType: menu.menuSourceType,
});
