/**
 * A device's dock as the service stores it: encrypted documents under names that reveal nothing, because the id of an app can contain
 * the address of a site.
 */
import { setImmediate as breathe } from 'node:timers/promises';
import type { SealedDoc, SealedDockDoc, SealedPush } from '../../shared/sync-wire.ts';
import type { DockPush } from './dock-ledger.ts';
import { blindIndex, docContext, openDoc, sealDoc } from './envelope.ts';

/** The owner of the documents, and the key that encrypts them. */
export type DockOwner = { msk: Uint8Array; userId: string; sessionId: string };

/** A dock as received: other devices may have newer fields or lack some, so it is validated like a file. */
export type OpenedDock = {
  apps: unknown[];
  tabs: unknown[];
  currentTabId: string;
  /** Documents that are damaged or have another key. They are no reason to give up this device's key. */
  unread: number;
};

export async function sealPush(push: DockPush, owner: DockOwner): Promise<SealedPush> {
  const nameOf = (key: string) => blindIndex(owner.msk, key);
  const put = await unhurried(push.put, ({ key, body }) => {
    const id = nameOf(key);
    return { id, enc: sealDoc(owner.msk, contextOf(owner, id), { key, body }) };
  });
  return { ...push, put, remove: await unhurried(push.remove, nameOf) };
}

/** Documents decrypted before, so that only those that changed are decrypted again, not thousands. */
export type KnownDocs = Map<string, { nonce: string; key: string; body: unknown }>;

export async function openDock(
  docs: readonly SealedDockDoc[],
  owner: DockOwner,
  known: KnownDocs = new Map(),
): Promise<OpenedDock> {
  const dock: OpenedDock = { apps: [], tabs: [], currentTabId: '', unread: 0 };
  const before = new Map(known);
  known.clear();
  await unhurried(docs, ({ id, enc }) => {
    try {
      const same = before.get(id);
      const opened = same?.nonce === enc.nonce ? same : { nonce: enc.nonce, ...read(id, enc, owner) };
      known.set(id, opened);
      const { key, body } = opened;
      if (key.startsWith('app:')) dock.apps.push(body);
      else if (key.startsWith('tab:')) dock.tabs.push(body);
      else if (key === 'current') dock.currentTabId = String(body);
    } catch {
      dock.unread++;
    }
  });
  return dock;
}

const read = (id: string, enc: SealedDoc, owner: DockOwner) =>
  openDoc(owner.msk, contextOf(owner, id), enc) as { key: string; body: unknown };

const contextOf = ({ userId, sessionId }: DockOwner, id: string) => docContext.dock(userId, sessionId, id);

const SLICE_MS = 8;

/** Thousands of tabs take a third of a second, so other work can run in between. */
async function unhurried<From, To>(list: readonly From[], each: (item: From) => To): Promise<To[]> {
  const done: To[] = [];
  let since = performance.now();
  for (const item of list) {
    done.push(each(item));
    if (performance.now() - since < SLICE_MS) continue;
    await breathe();
    since = performance.now();
  }
  return done;
}
