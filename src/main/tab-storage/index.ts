/** Keeps what pages store for their tab, so that a tab has it again after it slept, and after the browser has ended or crashed. */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import { KEEP_STORAGE } from '../../shared/tab-storage.ts';
import { dockScope, dockStore } from '../dock/index.ts';
import type { Identity } from '../identities/index.ts';
import { type Capability, perIdentity, type Shell } from '../shell/index.ts';
import { lastLooks } from '../windows/index.ts';
import { CLOSED_MS, StoredTabs } from './stored-tabs.ts';

/** How long a busy page may hold up the end of its window. It has told nearly everything before. */
const LAST_MS = 300;

const storedTabs = perIdentity(({ root, ends }, shell) => {
  const folder = root && join(root, 'tab-storage'); // private windows have none
  return ends.adopt(new StoredTabs(folder, shell.platform.secrets), (stored) => stored.close());
});

export const tabStorage: Capability = {
  name: 'tab-storage',
  start(shell) {
    const { channels } = shell.platform;
    lastLooks.of(shell).add(async (window) => {
      const identity = shell.contextOf(window)?.identity;
      if (!identity) return;
      const pages = tabPages(identity).filter((page) => page.window === window);
      const looks = pages.map((page) => page.run('quibKeepStorage()', { world: OWN_WORLD }));
      await Promise.race([Promise.allSettled(looks), delay(LAST_MS)]);
      if (identity.kind !== 'private') dropClosed(identity, shell, { isLast: true });
    });
    return channels.handle(KEEP_STORAGE, 'guest', ({ contents: page, frame: { origin, top } }, items) => {
      const { tabId } = page;
      if (tabId === null && page.kind === 'guest') return false; // the frame has yet to say which tab it is
      const identity = shell.identities.bySession(page.session);
      if (tabId && identity && top && origin !== 'null')
        storedTabs.of(shell, identity).set(tabId, { origin, items: String(items) });
      return true;
    });
  },
  identityOpened(identity, shell) {
    identity.session.onTabBack((tabId) => storedTabs.of(shell, identity).of(tabId));
  },
  firstLoad({ identity, shell }) {
    if (!isFollowed.has(identity) && identity.kind !== 'private') followDock(identity, shell);
  },
};

/** The user closes the tab, which may still be undone. */
export const tabCloses = (shell: Shell, identity: Identity, tabId: string): void =>
  storedTabs.of(shell, identity).closing(tabId);

/** Deletes what these sites have stored for tabs, including the open ones. */
export function forgetTabStorage(shell: Shell, identity: Identity, isGone: (origin: string) => boolean): void {
  const gone = storedTabs.of(shell, identity).forget(isGone);
  for (const page of identity.session.contents()) {
    if (!page.tabId) continue;
    const { origin = '' } = URL.parse(page.url) ?? {};
    for (const one of isGone(origin) ? new Set([...gone, origin]) : gone) page.emptyStorage(one);
  }
}

/** The pages of open tabs. */
const tabPages = (identity: Identity): Contents[] =>
  identity.session.contents().filter(({ tabId, resting }) => tabId && !resting);

const isFollowed = new WeakSet<Identity>();

function followDock(identity: Identity, shell: Shell): void {
  isFollowed.add(identity);
  let timer: NodeJS.Timeout | null = null;
  const dropSoon = () => {
    timer ??= setTimeout(() => {
      timer = null;
      if (dropClosed(identity, shell)) dropSoon();
    }, CLOSED_MS).unref();
  };
  identity.ends.defer(dockStore(shell, identity.id).onChange(dropSoon));
  identity.ends.defer(() => timer && clearTimeout(timer));
  dropSoon();
}

function dropClosed(identity: Identity, shell: Shell, options?: { isLast: boolean }): boolean {
  const { tabs } = dockScope(shell, identity.id).current;
  const ids = tabs.map(({ id }) => id);
  const shown = tabPages(identity).map(({ tabId }) => tabId!);
  return tabs.length > 0 && storedTabs.of(shell, identity).keepOnly(ids, shown, options);
}
