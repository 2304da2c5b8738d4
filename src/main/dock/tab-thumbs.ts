/** Pictures of tabs whose page is not live. Each identity has its own, and those of private windows never reach the disk. */
import { join } from 'node:path';
import type { Contents } from '../../platform/index.ts';
import type { ShellWindowContext } from '../shell/index.ts';
import type { DockScope } from './dock-scope.ts';
import { dockScopeFor } from './docks.ts';
import { SnapshotStore } from './snapshot-store.ts';

const WIDTH = 320;
const QUALITY = 70;

/** The page as it looks now, else the picture taken last, else null. */
export async function captureTabThumb(
  context: ShellWindowContext,
  tabId: string,
  guest: Contents | null,
): Promise<string | null> {
  const thumbs = thumbsOf(context);
  if (!guest || guest.destroyed) return thumbs.dataUri(tabId);
  try {
    const picture = await guest.capture({ width: WIDTH, format: 'jpeg', quality: QUALITY });
    if (picture.empty) return thumbs.dataUri(tabId);
    const bytes = await picture.toJpeg(QUALITY);
    thumbs.store(bytes, tabId);
    return `data:image/jpeg;base64,${Buffer.from(bytes).toString('base64')}`;
  } catch {
    return thumbs.dataUri(tabId);
  }
}

export function pruneTabThumbs(context: ShellWindowContext, tabIds: Iterable<string>): void {
  void thumbsOf(context).prune(tabIds);
}

const stores = new WeakMap<DockScope, SnapshotStore>();

function thumbsOf(context: ShellWindowContext): SnapshotStore {
  const scope = dockScopeFor(context);
  let store = stores.get(scope);
  if (!store) {
    const dir = context.isPrivate ? null : join(context.shell.dataRoot(context.localId), 'tab-thumbs');
    stores.set(scope, (store = new SnapshotStore({ dir, ext: '.jpg', mime: 'image/jpeg', cap: 24 })));
  }
  return store;
}
