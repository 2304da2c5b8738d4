/** The rules for how the devices of an account leave things with the service and learn what the others have left. */
import { randomInt } from 'node:crypto';
import {
  type CookieJarDoc,
  type DockSessionDoc,
  type EnrollRequestDoc,
  NOT_CANONICAL,
  type SealedDoc,
  type SyncRequests,
} from '../src/shared/sync-wire.ts';
import type { Documents, Place } from './documents.ts';

type Rules = {
  [Name in keyof SyncRequests]: (
    input: Parameters<SyncRequests[Name]>[0],
    account: { userId: string; documents: Documents },
  ) => ReturnType<SyncRequests[Name]>;
};

/** How long an emailed code is valid. */
const CODE_MINUTES = 15;
/** Limit of envelopes waiting for one device, so that abandoned devices do not fill the disk. */
const MOST_ENVELOPES = 500;
/** A device that was not heard of for this long is gone, or has been set up again under a new id. */
const ABANDONED_MS = 180 * 24 * 60 * 60_000;
/** More pushes than any device sends without an answer. */
const BEYOND = 1e9;

export const deviceRules: Rules = {
  dockSync({ sessionId, id, number, whole, put, remove }, { userId, documents }) {
    requireKey(documents, userId, ...put.map(({ enc }) => enc));
    const last = documents.lastPush(userId, sessionId);
    // A stale push that arrives late would bring back tabs closed since.
    if (number <= last.number) return last;
    documents.change(
      { userId, collection: 'dockDoc', part: text(sessionId) },
      { whole, put: put.map((doc) => [text(doc.id), doc]), remove },
    );
    const taken = { id: text(id), number };
    documents.setLastPush(userId, sessionId, taken);
    return taken;
  },
  dockSyncLast({ sessionId }, { userId, documents }) {
    dropAbandoned(userId, documents); // now, since a returning device asks this first, and must not be dropped later
    return documents.lastPush(userId, sessionId);
  },
  dockSessionHeartbeat(session, { userId, documents }) {
    if (session.enc) requireKey(documents, userId, session.enc);
    const place = whole(userId, 'dockSession');
    documents.change(place, { put: [[text(session.sessionId), { ...session, lastSeen: Date.now() }]] });
    return {};
  },
  dockSessionList: (_, { userId, documents }) => ({ sessions: docs(documents, whole(userId, 'dockSession')) }),
  dockSessionSnapshot: ({ sessionId }, { userId, documents }) => ({
    docs: docs(documents, { userId, collection: 'dockDoc', part: sessionId }),
  }),
  dockEnvelopeSend(envelope, { userId, documents }) {
    requireKey(documents, userId, envelope.enc);
    if (!documents.get(whole(userId, 'dockSession'), envelope.sessionId))
      return { ok: false, reason: 'no-such-device' };
    const place = { userId, collection: 'dockEnvelope', part: envelope.sessionId };
    if (documents.all(place).length >= MOST_ENVELOPES) return { ok: false, reason: 'too-many' };
    documents.change(place, { put: [[text(envelope.envelopeId), envelope]] });
    return { ok: true };
  },
  dockEnvelopeClaim({ envelopeId, sessionId }, { userId, documents }) {
    const place = { userId, collection: 'dockEnvelope', part: sessionId };
    const isThere = documents.get(place, envelopeId) !== null;
    if (isThere) documents.change(place, { remove: [envelopeId] });
    return { ok: isThere };
  },
  cookieGetByDomain: ({ domainKey }, { userId, documents }) => ({
    jars: docs<CookieJarDoc>(documents, { userId, collection: 'cookies', part: domainKey }),
  }),
  cookieUpsert({ uploadId, deviceId, ...jar }, { userId, documents }) {
    requireKey(documents, userId, jar);
    const place = { userId, collection: 'cookies', part: text(jar.domainKey) };
    const uploads = { userId, collection: 'cookieUpload', part: jar.originKey };
    if (documents.get(uploads, deviceId) === uploadId) return { taken: true };
    const stored = documents.get(place, jar.originKey) as CookieJarDoc | null;
    if (stored && jar.version <= stored.version) return { taken: false };
    const { originKey, domainKey, version } = jar;
    documents.change(place, { put: [[text(originKey), jar]] });
    documents.change(uploads, { put: [[text(deviceId), text(uploadId)]] });
    documents.change(whole(userId, 'cookieJar'), { put: [[originKey, { originKey, domainKey, version }]] });
    return { taken: true };
  },
  passkeyUpsert({ deviceId: _, ...passkey }, { userId, documents }) {
    requireKey(documents, userId, passkey);
    documents.change(whole(userId, 'passkey'), { put: [[text(passkey.credentialId), passkey]] });
    return {};
  },
  passkeyDelete({ credentialId }, { userId, documents }) {
    documents.change(whole(userId, 'passkey'), { remove: [credentialId] });
    return {};
  },
  escrowSet(blob, { userId, documents }) {
    requireKey(documents, userId, blob);
    documents.change(whole(userId, 'escrow'), { put: [['escrow', blob]] });
    return {};
  },
  escrowGet: (_, { userId, documents }) => ({ escrow: documents.get(whole(userId, 'escrow'), 'escrow') as never }),
  escrowClear(_, { userId, documents }) {
    documents.change(whole(userId, 'escrow'), { remove: ['escrow'] });
    return {};
  },
  enrollStart(request, { userId, documents }) {
    const pending: EnrollRequestDoc = { ...request, status: 'pending' };
    documents.change(whole(userId, 'enrollRequest'), { put: [[text(request.deviceId), pending]] });
    return {};
  },
  enrollGrant: ({ deviceId, epk, sealed }, account) =>
    answerRequest(account, deviceId, epk, { status: 'granted', sealed }),
  enrollDeny: ({ deviceId, epk }, account) => answerRequest(account, deviceId, epk, { status: 'denied' }),
  enrollClear({ deviceId }, { userId, documents }) {
    documents.change(whole(userId, 'enrollRequest'), { remove: [deviceId] });
    return {};
  },
  keyAnchorGet: ({ keyId }, { userId, documents }) => ({
    anchor: documents.anchor(userId),
    destroyed: documents.isDestroyed(userId, keyId),
  }),
  keyAnchorClaim({ keyId }, { userId, documents }) {
    const anchor = documents.anchor(userId);
    if (documents.isDestroyed(userId, keyId)) throw new Error('This key was destroyed.');
    return anchor ? { ok: false, anchor } : { ok: true, epoch: documents.setAnchor(userId, text(keyId)).epoch };
  },
  keyAnchorDestroyRequest(_, { userId, documents }) {
    const code = String(randomInt(1e8)).padStart(8, '0');
    documents.setCode(userId, code, Date.now() + CODE_MINUTES * 60_000);
    return {};
  },
  keyAnchorDestroyConfirm({ token }, { userId, documents }) {
    const sent = documents.code(userId);
    documents.setCode(userId, null); // one attempt per code, to prevent guessing
    if (!sent) return { ok: false, reason: 'no code was asked for' };
    if (sent.until < Date.now()) return { ok: false, reason: 'expired' };
    if (sent.code !== token) return { ok: false, reason: 'wrong code' };
    documents.destroyKey(userId);
    return { ok: true };
  },
  debugLogIngest: () => ({}),
};

/**
 * Drops the tabs of abandoned devices. What others have sent them stays, in case they return. The last push then gets a number that the device
 * has never reached, which makes it send all its tabs again. With no number at all, it would conclude that the service has lost everything, and
 * bring back passkeys that were deleted in the meantime.
 */
function dropAbandoned(userId: string, documents: Documents): void {
  const sessions = whole(userId, 'dockSession');
  for (const { sessionId, lastSeen } of docs<DockSessionDoc>(documents, sessions)) {
    if (lastSeen > Date.now() - ABANDONED_MS) continue;
    documents.change(sessions, { remove: [sessionId] });
    documents.change({ userId, collection: 'dockDoc', part: sessionId }, { whole: true });
    documents.setLastPush(userId, sessionId, {
      id: '',
      number: documents.lastPush(userId, sessionId).number + BEYOND,
    });
  }
}

function answerRequest(
  { userId, documents }: { userId: string; documents: Documents },
  deviceId: string,
  epk: string,
  answer: Partial<EnrollRequestDoc>,
): Record<string, never> {
  const place = whole(userId, 'enrollRequest');
  const request = documents.get(place, deviceId) as EnrollRequestDoc | null;
  if (request?.epk === epk && request.status === 'pending')
    documents.change(place, { put: [[deviceId, { ...request, ...answer }]] });
  return {};
}

const whole = (userId: string, collection: string): Place => ({ userId, collection, part: '' });
const docs = <Doc>(documents: Documents, place: Place): Doc[] => documents.all(place).map(([, doc]) => doc as Doc);

function requireKey(documents: Documents, userId: string, ...sealed: Pick<SealedDoc, 'keyId'>[]): void {
  const anchor = documents.anchor(userId);
  if (sealed.some(({ keyId }) => keyId !== anchor?.keyId)) throw new Error(NOT_CANONICAL);
}

function text(value: unknown): string {
  if (typeof value !== 'string' || value.length === 0 || value.length > 200) throw new Error('Malformed request.');
  return value;
}
