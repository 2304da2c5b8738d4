/** Notifications that visited pages send. The desktop shows them with the name of their site, and a click leads back to the page. */
import { type Contents, OWN_WORLD, type Sender } from '../../platform/index.ts';
import { NOTE_PERMISSIONS, type NoteNews, NOTES, type NoteWish, type PageNote } from '../../shared/page-notes.ts';
import { isSecure } from '../../shared/settings.ts';
import { shortSiteName } from '../../shared/site-name.ts';
import { askPermission, permissionState } from '../permissions/index.ts';
import { showNews } from './news.ts';
import { notifiers } from './notifiers.ts';
import { bringToFront, perShell, type Shell, type ShellWindowContext } from '../shell/index.ts';

export const pageNotes = perShell(notesOf);

function notesOf(shell: Shell) {
  const { channels, notifications } = shell.platform;
  /** The functions that remove each notification, by its page and number. */
  const shown = new Map<string, () => void>();

  /** Frames of the page's own site hear it, too: any of them may have sent the notification. */
  const tell = (page: Contents, { origin }: URL, ...news: NoteNews) => page.sendToOrigin(origin, NOTES, ...news);
  /** A click on the notification counts as a click in the page, which may then open a window. */
  const tellClick = async (page: Contents, url: URL, id: string) => {
    await page.run('0', { world: OWN_WORLD, gesture: true });
    tell(page, url, id, 'click');
  };

  const show = async (
    owner: ShellWindowContext,
    page: Contents,
    url: URL,
    id: string,
    { title, body, silent, requireInteraction, tag }: PageNote,
  ) => {
    const place = `${page.id} ${id}`;
    let clicks = Promise.resolve();
    const gone = page.on('destroyed', () => shown.get(place)?.());
    const close = await showNews(shell, owner.identity, {
      from: shortSiteName(url.href),
      title,
      body,
      silent,
      stays: requireInteraction,
      group: tag && `${url.origin} ${tag}`,
      isUrgent: notifications.supported, // the page is usually in front, but should still get a desktop notification
      clicked() {
        if (owner.win.destroyed || page.destroyed) return;
        bringToFront(owner.win, shell.env);
        page.show();
        clicks = tellClick(page, url, id).catch(() => {}); // the page has closed in the meantime
      },
      closed() {
        gone();
        shown.delete(place);
        void clicks.then(() => tell(page, url, id, 'close')); // desktops close a notification as soon as it is clicked
      },
    });
    shown.set(place, close);
    notifiers.of(shell, owner.identity).add(page.url);
    tell(page, url, id, 'show');
  };

  const answer = async ({ contents: page, frame, document: { gone } }: Sender, message: unknown) => {
    const wish = message as NoteWish;
    const owner = page.window && shell.contextOf(page.window);
    const url = URL.parse(frame.top ? frame.url : page.url);
    if (!owner || !url || frame.origin !== url.origin) return null;
    if ('close' in wish) return shown.get(`${page.id} ${wish.id}`)?.();
    if ('ask' in wish)
      return (await askPermission(owner, page, 'notifications', url.href, gone)) ? 'granted' : 'denied';
    const isAllowed = permissionState(owner, 'notifications', url.href) === 'allow';
    if (isAllowed) await show(owner, page, url, wish.id, wish.note).catch(() => tell(page, url, wish.id, 'error'));
    else tell(page, url, wish.id, 'error');
    return null;
  };

  const follow = (owner: ShellWindowContext, page: Contents) =>
    void page.on('committed', ({ url, mainFrame, sameDocument }) => {
      if (!mainFrame || sameDocument || !isSecure(url)) return;
      const state = permissionState(owner, 'notifications', url);
      if (state !== 'ask') void page.sendToPage(NOTES, 'permission', NOTE_PERMISSIONS[state]); // otherwise, the page already knows
    });
  return { follow, serve: () => channels.handle(NOTES, { pages: 'all' }, answer) };
}
