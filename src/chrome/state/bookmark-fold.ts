/** Bookmarks of earlier versions become saved tabs, once for each identity. */
import type { ChromeStore } from './store.ts';
import type { DockSync } from './dock-sync.ts';
import { dockOf } from './app-model.ts';
import type { BookmarkStore } from './bookmarks.ts';
import { importBookmarksToTabGroups } from './saved-tabs.ts';
import type { PageStorage } from './storage.ts';

const DONE_KEY = 'quib-bookmarks-to-tab-groups-v1';
/**
 * When to remove the old bookmarks: by then, the main process has written the tabs to disk. If it ends sooner, the next start finds the
 * bookmarks again.
 */
const SAVED_MS = 10_000;

export function foldBookmarks(
  { getState, dispatch, subscribe }: ChromeStore,
  dock: Pick<DockSync, 'settled'>,
  bookmarks: BookmarkStore,
  storage: PageStorage,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const finish = () => {
    if (!dock.settled) timer = setTimeout(finish, SAVED_MS);
    else {
      bookmarks.clear();
      storage.setItem(DONE_KEY, 'done');
    }
  };
  const begin = () => {
    const { primaryWindow, privateWindow, tabs } = getState();
    if (timer || !primaryWindow || privateWindow || tabs.length === 0) return;
    stop();
    if (storage.getItem(DONE_KEY) === 'done') return;
    const pages = bookmarks
      .all()
      .map(({ url, title, folder, folderId }) => ({ url, title, folder, importFolderId: folderId ?? undefined }));
    if (pages.length > 0)
      dispatch((state) => importBookmarksToTabGroups(dockOf(state), pages, bookmarks.folderEntries()).slice);
    timer = setTimeout(finish, SAVED_MS);
  };
  const stop = subscribe(begin);
  begin();
  return () => {
    stop();
    clearTimeout(timer);
  };
}
