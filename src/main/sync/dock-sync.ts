/** Keeps the service's copy of this device's dock equal to the dock. */
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { ulog } from '../base/ulog.ts';
import type { DockStore } from '../dock/index.ts';
import { DockLedger, dockDocs, readLedger, takeBack } from './dock-ledger.ts';
import { Flusher, type FlusherTiming } from './flusher.ts';
import type { KeyHeld } from './keyed-services.ts';

type Held = Pick<KeyHeld, 'engine' | 'keyId' | 'onReady' | 'isReady' | 'hasLost' | 'ends'>;

export function syncDock(held: Held, store: DockStore, root: string, timing?: Partial<FlusherTiming>): void {
  const { engine, keyId, ends } = held;
  const file = join(root, 'dock-sync.json');
  const ledger = new DockLedger(readJson(file, readLedger), !store.isNew, (state) => writeJsonAtomic(file, state));
  /** Where the service keeps this device's dock. Null before the first connection. */
  let storage: string | null = null;
  let isCompared = false;

  const compare = async () => {
    const { number } = await engine.req('dockSyncLast', { sessionId: engine.deviceId });
    if (ends.disposed || !storage) return;
    if (ledger.hasLost(storage, keyId, number)) held.hasLost(); // the service's storage then counts as a different one
    ledger.connected(storage, keyId, number);
    if (ledger.owesDock) {
      const kept = await engine.sessionSnapshot(engine.deviceId);
      if (ends.disposed) return;
      store.replace(takeBack(store, kept));
      ledger.tookBack();
      ulog('sync', 'restored the dock from the service', { tabs: kept.tabs.length, unread: kept.unread });
    }
    isCompared = true;
  };
  const flusher = new Flusher(async () => {
    try {
      if (held.isReady && !isCompared) await compare();
      const push = held.isReady && !ends.disposed && ledger.take(dockDocs(store));
      if (!push) return;
      try {
        if (ledger.answered(push, await engine.pushDock(push))) return;
      } finally {
        ledger.failed(push); // does nothing if the push was answered
      }
      throw new Error('The service has more changes from this device than were recorded here.');
    } catch (error) {
      if (!held.isReady) return; // the next connection starts by comparing what has arrived
      ulog('sync', 'could not send the dock, will retry', { reason: (error as Error).message }, 'warn');
      throw error;
    }
  }, timing);
  ends.defer(() => flusher.stop());
  ends.defer(store.onChange(() => flusher.arm()));
  held.onReady((name) => {
    storage = `${name} ${engine.deviceId}`; // the file may come from another device, with a copied home folder
    isCompared = false;
    void flusher.flushNow();
  });
}
