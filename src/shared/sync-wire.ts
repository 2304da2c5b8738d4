/** What the devices of one account leave with the Quibnet service for each other. The service can't read what is encrypted. */

/** All bytes are in Base64. */
export type SealedDoc = { ciphertext: string; nonce: string; keyId: string };

export type PushName = { id: string; number: number };
export type SealedDockDoc = { id: string; enc: SealedDoc };
/** Changes to a device's dock. `whole`: these are all its documents, and all others are deleted. */
export type SealedPush = PushName & { whole: boolean; put: SealedDockDoc[]; remove: string[] };

export type DockSessionDoc = {
  sessionId: string;
  platform: string;
  /** The device's name. */
  enc?: SealedDoc;
  lastSeen: number;
  warmTabs: number;
  bgTasks: number;
  appVersion: string;
};

export type EnvelopeKind = 'tab' | 'app' | 'shutdown';
export type DockEnvelopeDoc = {
  envelopeId: string;
  /** The device that the message is for. */
  sessionId: string;
  fromSessionId: string;
  kind: EnvelopeKind;
  enc: SealedDoc;
};

/** One site's cookies. Both keys are blinded: the same text gives the same key on each device, and the service can read neither. */
export type CookieJarDoc = SealedDoc & { originKey: string; domainKey: string; version: number };
export type CookieJarHead = Pick<CookieJarDoc, 'originKey' | 'domainKey' | 'version'>;

export type PasskeyDoc = SealedDoc & { credentialId: string };

export type EscrowParams = { alg: 'argon2id'; v: 19; t: number; m: number; p: number };
/** The master key encrypted with a passphrase, in case every device is lost. */
export type EscrowBlob = {
  wrapped: string;
  salt: string;
  nonce: string;
  params: EscrowParams;
  keyId: string;
  /** When the passphrase was set, in milliseconds. Older devices don't report it. */
  setAt?: number;
};

/** Identifies the one key that the account uses. */
export type KeyAnchor = { keyId: string; epoch: number };

export type EnrollRequestDoc = {
  deviceId: string;
  label: string;
  platform: string;
  /** The requesting device's public key for this request. */
  epk: string;
  status: 'pending' | 'granted' | 'denied';
  /** The master key, encrypted for the holder of the private key to `epk`. */
  sealed?: string;
};

export type DebugLogSessionDoc = { active: boolean; grep?: string; level?: string; sessionId?: string };

/** A refusal is an error whose text contains this: the data is encrypted with a key that the account no longer uses. */
export const NOT_CANONICAL = 'key-not-canonical';

type Nothing = Record<string, never>;
export type SyncRequests = {
  /** Returns the last push that the service accepted: a different one if it did not accept this. */
  dockSync(push: SealedPush & { sessionId: string }): PushName;
  dockSyncLast(device: { sessionId: string }): PushName;
  dockSessionHeartbeat(session: Omit<DockSessionDoc, 'lastSeen'>): Nothing;
  dockSessionList(input: Nothing): { sessions: DockSessionDoc[] };
  dockSessionSnapshot(session: { sessionId: string }): { docs: SealedDockDoc[] };
  dockEnvelopeSend(envelope: DockEnvelopeDoc): { ok: boolean; reason?: string };
  /** Removes the message from the service. False if it was already gone. */
  dockEnvelopeClaim(envelope: { envelopeId: string; sessionId: string }): { ok: boolean };
  cookieGetByDomain(domain: { domainKey: string }): { jars: CookieJarDoc[] };
  /** Refused unless its version is newer than the stored one, or the service already took this very upload from this device. */
  cookieUpsert(jar: CookieJarDoc & { uploadId: string; deviceId: string }): { taken: boolean };
  passkeyUpsert(passkey: PasskeyDoc & { deviceId: string }): Nothing;
  passkeyDelete(passkey: { credentialId: string }): Nothing;
  escrowSet(blob: EscrowBlob): Nothing;
  escrowGet(input: Nothing): { escrow: EscrowBlob | null };
  escrowClear(input: Nothing): Nothing;
  enrollStart(request: Pick<EnrollRequestDoc, 'deviceId' | 'label' | 'platform' | 'epk'>): Nothing;
  /** Includes `epk` because another request may have replaced the one that was allowed. */
  enrollGrant(grant: { deviceId: string; epk: string; sealed: string }): Nothing;
  enrollDeny(request: { deviceId: string; epk: string }): Nothing;
  enrollClear(request: { deviceId: string }): Nothing;
  /** `destroyed`: the key with this id was revoked for all devices and is no longer in use. */
  keyAnchorGet(held: { keyId: string }): { anchor: KeyAnchor | null; destroyed: boolean };
  keyAnchorClaim(key: { keyId: string }): { ok: true; epoch: number } | { ok: false; anchor: KeyAnchor };
  /** Sends a code for `keyAnchorDestroyConfirm` to the account's email address. */
  keyAnchorDestroyRequest(input: Nothing): Nothing;
  keyAnchorDestroyConfirm(code: { token: string }): { ok: boolean; reason?: string };
  debugLogIngest(batch: { entries: unknown[]; deviceId: string; platform: string; userId: string }): Nothing;
};

/** What can be subscribed to, each document by its id. */
export type SyncCollections = {
  dockSession: DockSessionDoc;
  /** One device's dock: `keys` identify its session. */
  dockDoc: SealedDockDoc;
  dockEnvelope: DockEnvelopeDoc;
  /** Which sites have newer cookies, without the cookies. */
  cookieJar: CookieJarHead;
  passkey: PasskeyDoc;
  enrollRequest: EnrollRequestDoc;
  debugLogSession: DebugLogSessionDoc;
};
