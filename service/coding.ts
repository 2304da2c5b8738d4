/**
 * The coding site. People leave turns here for a project on one of their devices, and that device carries them out. If the device goes
 * away, the turns that it has taken wait again. Nothing is kept after the service ends.
 */
import { type Line, Lines } from './lines.ts';
import type { Store } from './store.ts';

type Doc = Record<string, unknown>;
type Collections = Record<
  'recentProject' | 'codingRunRequest' | 'codingInteraction' | 'codingSession',
  Map<string, Doc>
>;
/** After a brief disconnect, a device reconnects within this time and reports which turns it still has. */
const PATIENCE_MS = 3000;

/**
 * Unlike the frames from devices, these two methods find the account by the person's name.
 */
export type CodingSite = Lines & {
  /** Stores a document the way the site's own pages would for this user. */
  put(person: string, collection: keyof Collections, doc: Doc & { _id: string }): void;
  docs(person: string, collection: keyof Collections): Doc[];
};

/**
 * Keeps each account's documents in memory and sends them to its connected devices. Changes go
 * through `change`, which tells every follower of that account, so a claim made on one connection
 * shows up on the others. `holders` remembers which connection has which turn, so that its turns
 * can be released when it ends.
 */
export function codingSite(store: Store, name: string, patienceMs = PATIENCE_MS): CodingSite {
  const accounts = new Map<string, { docs: Collections; followers: Set<(collection: string) => void> }>();
  /** The connection of the device that took each turn, by turn id. */
  const holders = new Map<string, Line>();

  const of = (userId: string) => {
    const known = accounts.get(userId) ?? {
      docs: {
        recentProject: new Map(),
        codingRunRequest: new Map(),
        codingInteraction: new Map(),
        codingSession: new Map(),
      },
      followers: new Set(),
    };
    accounts.set(userId, known);
    return known;
  };
  // Merges the fields into the stored document, or creates it, and then reports the collection.
  // `_id` comes last so that no field can replace it. Writing to the maps directly would leave
  // followers with old contents.
  const change = (userId: string, collection: keyof Collections, id: string, fields: Doc) => {
    const { docs, followers } = of(userId);
    docs[collection].set(id, { ...docs[collection].get(id), ...fields, _id: id });
    for (const tell of followers) tell(collection);
  };
  const idOf = (person: string) => store.people().find((one) => one.name === person)?.id ?? '';

  // What a device can call by name with an `ask` frame. The account comes from the connection, not
  // from the input, so a device reaches only its own user's documents.
  const requests: Record<string, (input: Doc, line: Line) => unknown> = {
    codingRunRequestClaim({ id, host }, line) {
      const { userId } = line.account;
      const request = of(userId).docs.codingRunRequest.get(String(id));
      // A pending turn goes to the first device that asks. A running one can be claimed again by
      // the same host, which is how a device keeps its turn after reconnecting.
      const isOpen = request?.status === 'pending' || (request?.status === 'running' && request.host === host);
      if (!isOpen) return { claimed: false };
      // Replaces the old connection. If a device drops and claims again after 1 second, the old
      // connection's timer at 3 seconds finds a different holder and leaves the turn running.
      holders.set(String(id), line);
      if (request.status === 'pending') change(userId, 'codingRunRequest', String(id), { status: 'running', host });
      return { claimed: true };
    },
    codingRunRequestComplete({ id, ...end }, { account }) {
      // Without this, a disconnect after the end would set the finished turn back to pending.
      holders.delete(String(id));
      change(account.userId, 'codingRunRequest', String(id), end);
    },
    codingSessionUpsert: ({ sessionId, ...session }, { account }) =>
      change(account.userId, 'codingSession', String(sessionId), session),
    codingInteractionResolve: ({ id }, { account }) =>
      change(account.userId, 'codingInteraction', String(id), { status: 'done' }),
  };

  const lines = new Lines({
    ...{ store, name },
    serves: (path, site) => path === '/ws' && site === `coding.${name}`,
    join(line) {
      const { userId } = line.account;
      const { docs, followers } = of(userId);
      const tracked = new Map<number, string>();
      // Sends the entire collection as pairs of id and document, which is why `remove` stays
      // empty. An unknown collection name gives an empty list.
      const tell = (track: number, collection: string) => {
        const all = Object.hasOwn(docs, collection) ? [...docs[collection as keyof Collections]] : [];
        line.say({ track, whole: true, put: all, remove: [] });
      };
      // One connection may track the same collection under several numbers, and each of them gets
      // its own message.
      const follow = (collection: string) => {
        for (const [track, own] of tracked) if (own === collection) tell(track, own);
      };
      followers.add(follow);
      line.gone(() => {
        followers.delete(follow);
        // Updates stop at once, but turns wait for the grace period. Only those still held by this
        // very connection become pending again, without a host, for any device to claim.
        setTimeout(() => {
          for (const [id, holder] of holders) {
            if (holder !== line) continue;
            holders.delete(id);
            change(userId, 'codingRunRequest', id, { status: 'pending', host: null });
          }
        }, patienceMs).unref();
      });
      line.hear((frame) => {
        if ('track' in frame) {
          tracked.set(frame.track, frame.collection);
          // Sends the current contents right away, so a device needn't wait for the next change.
          tell(frame.track, frame.collection);
        } else if ('untrack' in frame) tracked.delete(frame.untrack);
        else if ('ask' in frame) {
          const { ask: answer, name: wanted, input } = frame;
          const request = Object.hasOwn(requests, wanted) ? requests[wanted] : undefined;
          // Returns the number from `ask` as `answer`, so the device can match the reply to its
          // question. A handler without a result is answered with an empty object.
          line.say(
            request
              ? { answer, result: request((input ?? {}) as Doc, line) ?? {} }
              : { answer, error: `[Router] "${wanted}" is not registered.` },
          );
        }
      });
    },
  });
  // Adds the two methods to the Lines object itself, so callers get one object for both.
  return Object.assign(lines, {
    put: (person: string, collection: keyof Collections, { _id, ...doc }: Doc & { _id: string }) =>
      change(idOf(person), collection, _id, doc),
    docs: (person: string, collection: keyof Collections) => [...of(idOf(person)).docs[collection].values()],
  });
}
