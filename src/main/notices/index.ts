/** Notifications: those that the frame draws, and those of visited pages, which the desktop shows. */
import type { Capability } from '../shell/index.ts';
import { noticeCommands } from './commands.ts';
import { followDisk, showDiskNotice } from './disk-notice.ts';
import { pageNotes } from './page-notes.ts';

export { comeToFront, type News, openPage, showNews, showSite } from './news.ts';
export { notifiers } from './notifiers.ts';
export { downloadsToast, parseRowAction, toastClicks } from './toasts.ts';

export const notices: Capability = {
  name: 'notices',
  start(shell) {
    followDisk(shell);
    return pageNotes.of(shell).serve();
  },
  commands: noticeCommands,
  firstLoad: showDiskNotice,
  guestAttached: (context, guest) => pageNotes.of(context.shell).follow(context, guest),
  popupOpened: (context, popup) => pageNotes.of(context.shell).follow(context, popup),
};
