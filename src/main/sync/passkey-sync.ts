/** Passkeys that were made on one of the account's devices work on all of them. passkey-plan.ts says what goes where. */
import { join } from 'node:path';
import { z } from 'zod';
import type { PasskeyDoc } from '../../shared/sync-wire.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { ulog } from '../base/ulog.ts';
import { type DefaultPasskeyStore, type PasskeyExport, sharedPasskeys } from '../passkeys/index.ts';
import type { SyncEngine } from './engine.ts';
import { docContext, openDoc, sealDoc } from './envelope.ts';
import type { KeyedService } from './keyed-services.ts';
import { planPasskeys } from './passkey-plan.ts';

type Store = Pick<
  DefaultPasskeyStore,
  'deletedIds' | 'exportOne' | 'importCredential' | 'listAllMeta' | 'setOnLocalAdd' | 'setOnLocalRemove'
>;
type Service = Pick<SyncEngine, 'deviceId' | 'req'>;

/** What the service has accepted from this device, and in which storage. */
type Sent = { storage: string; ids: string[] };

/**
 * Both ready and applyDocs store what they were told and then call push, in whichever order they
 * come. An exchange starts once both have been called, and compares the store, the service's list
 * and the remembered ids.
 */
export class PasskeySync {
  readonly #msk: Uint8Array;
  readonly #store: Store;
  readonly #service: Service;
  readonly #file: string;
  #sent: Sent;
  /** The passkeys on the service; null until it has reported them. */
  #there: PasskeyDoc[] | null = null;
  #storage = '';
  /**
   * These two flags keep exchanges from overlapping. A push during an exchange just sets #isWanted
   * and returns, so its promise can resolve before its changes are synced.
   */
  #isWorking = false;
  #isWanted = false;

  constructor(msk: Uint8Array, store: Store, service: Service, file: string) {
    this.#msk = msk;
    this.#store = store;
    this.#service = service;
    this.#file = file;
    this.#sent = readJson(file, readSent) ?? { storage: '', ids: [] };
  }

  /** Called each time the service becomes available for writing. */
  ready(storage: string): void {
    this.#storage = storage;
    void this.push();
  }

  applyDocs(docs: PasskeyDoc[]): Promise<void> {
    this.#there = docs;
    return this.push();
  }

  /** Syncs this device with the service. Failures are retried with the next change or connection. */
  async push(): Promise<void> {
    this.#isWanted = true;
    if (this.#isWorking) return;
    this.#isWorking = true;
    try {
      while (this.#isWanted) {
        // Cleared before the exchange and not after it, or a push that arrives in between would be
        // forgotten.
        this.#isWanted = false;
        await this.#exchange();
      }
    } catch (error) {
      ulog('sync', 'could not sync passkeys, will retry', { reason: (error as Error).message }, 'warn');
    } finally {
      this.#isWorking = false;
    }
  }

  async #exchange(): Promise<void> {
    if (!this.#there || !this.#storage) return;
    // Ids confirmed by another storage say nothing about this one. If they were kept, passkeys
    // missing here would look deleted by another device and would not be sent.
    if (this.#sent.storage !== this.#storage) this.#sent = { storage: this.#storage, ids: [] };
    const docs = new Map(this.#there.map((doc) => [doc.credentialId, doc]));
    const here = this.#store.listAllMeta().map(({ credentialId }) => credentialId);
    const memory = { sent: this.#sent.ids, deleted: this.#store.deletedIds };
    const plan = planPasskeys(memory, here, [...docs.keys()]);
    for (const id of plan.import) this.#import(docs.get(id)!);
    // Requests run one after another. If one fails, the error skips the rest and the recording of
    // ids below, so the next push plans again from the old memory.
    for (const credentialId of plan.remove) await this.#service.req('passkeyDelete', { credentialId });
    for (const id of plan.send) {
      const passkey = this.#store.exportOne(id);
      // The passkey may have been removed from the store during the requests above.
      if (passkey) await this.#service.req('passkeyUpsert', this.#seal(passkey));
    }
    // Ids seen on the service count too, not just those sent. Otherwise, an imported passkey that
    // its maker later deletes from the service would be sent back from here. With "one"
    // remembered, "one" and "two" here and "three" on the service, all three are remembered.
    const ids = new Set([...this.#sent.ids, ...here, ...docs.keys()]);
    // The set contains all the old ids, so an equal size means that there is nothing new to write.
    if (ids.size === this.#sent.ids.length) return;
    this.#sent.ids = [...ids];
    writeJsonAtomic(this.#file, this.#sent, { secret: true });
  }

  #seal({ credentialId, privateKeyRaw, ...passkey }: PasskeyExport) {
    const privateKey = Buffer.from(privateKeyRaw).toString('base64url');
    // The id stays readable outside the sealed part and also serves as its context, so #import has
    // to open the document under the same id. The key's bytes become text because the document is
    // read back as plain fields.
    const doc = sealDoc(this.#msk, docContext.passkey(credentialId), { ...passkey, privateKey });
    return { ...doc, credentialId, deviceId: this.#service.deviceId };
  }

  #import({ credentialId, ...doc }: PasskeyDoc): void {
    // Caught for each passkey, so that one unreadable document doesn't stop the others.
    try {
      const passkey = readPasskey(openDoc(this.#msk, docContext.passkey(credentialId), doc));
      this.#store.importCredential({ credentialId, ...passkey });
    } catch (error) {
      ulog('sync', 'could not decrypt a passkey', { reason: (error as Error).message }, 'warn');
    }
  }
}

export const passkeySync: KeyedService = ({ shell, identity, engine, msk, onReady, ends }) => {
  const store = sharedPasskeys(shell, identity);
  if (!store) return;
  const sync = new PasskeySync(msk, store, engine, join(identity.root!, 'passkey-sync.json'));
  const push = () => void sync.push();
  store.setOnLocalAdd(push);
  store.setOnLocalRemove(push);
  // Otherwise, the store would go on calling push after the key's time has ended.
  ends.defer(() => {
    store.setOnLocalAdd(() => {});
    store.setOnLocalRemove(() => {});
  });
  ends.defer(engine.trackPasskeys((docs) => void sync.applyDocs(docs)));
  onReady((storage) => sync.ready(storage));
};

/** A single invalid field would make the whole store count as damaged. */
function readPasskey(value: unknown): Omit<PasskeyExport, 'credentialId'> {
  const text = z.string();
  const { privateKey, ...passkey } = z
    .object({
      rpId: text,
      userHandle: text,
      userName: text,
      userDisplayName: text,
      privateKey: text,
      createdAt: z.number(),
    })
    .parse(value);
  return { ...passkey, privateKeyRaw: Buffer.from(privateKey, 'base64url') };
}

/**
 * Null for a wrong shape makes the constructor start with no remembered ids. Passkeys that the
 * service lacks are then sent again.
 */
function readSent(value: unknown): Sent | null {
  const { storage, ids } = value as Partial<Sent>;
  return typeof storage === 'string' && Array.isArray(ids) ? { storage, ids: ids.map(String) } : null;
}
