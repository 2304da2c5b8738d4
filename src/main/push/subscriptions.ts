/** The subscriptions of an account's sites, and where they come from. */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { PushAddress, PushWish } from '../../shared/push.ts';
import type { WorkerSubscription } from '../../shared/site-worker.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { http } from '../base/http.ts';

export type Subscription = WorkerSubscription & {
  origin: string;
  /** The scope of the worker that receives the site's pushes; "" for an app without a worker. */
  scope: string;
};
type Stored = {
  /** Whose sign-in the subscriptions were created with: nobody receives another person's pushes. */
  owner: string;
  /** Whether an app wants to receive pushes without a subscription. */
  isRegistered: boolean;
  /** Like `isRegistered`, but only while the browser is running anyway. */
  isFollowed: boolean;
  subscriptions: Subscription[];
};

export class Subscriptions {
  readonly #file: string;
  readonly #stored: Stored;

  constructor(root: string) {
    this.#file = join(root, 'push-subscriptions.json');
    this.#stored = readJson(this.#file, readStored) ?? {
      owner: '',
      isRegistered: false,
      isFollowed: false,
      subscriptions: [],
    };
  }

  /** Whether pushes must arrive even without a window. */
  get areWanted(): boolean {
    return this.#stored.isRegistered || this.#stored.subscriptions.length > 0;
  }

  get areHeard(): boolean {
    return this.areWanted || this.#stored.isFollowed;
  }

  set isRegistered(is: boolean) {
    this.#keep('isRegistered', is);
  }

  set isFollowed(is: boolean) {
    this.#keep('isFollowed', is);
  }

  /** Stores who is signed in now. Returns the previous user's subscriptions. */
  belongTo(token: string): Subscription[] {
    const owner = ownerOf(token);
    if (owner === this.#stored.owner) return [];
    const { subscriptions } = this.#stored;
    Object.assign(this.#stored, { owner, subscriptions: [] });
    this.#save();
    return subscriptions;
  }

  all(): readonly Subscription[] {
    return this.#stored.subscriptions;
  }

  of(origin: string, scope: string): Subscription | null {
    return this.#stored.subscriptions.find((one) => one.origin === origin && one.scope === scope) ?? null;
  }

  at(endpoint: string): Subscription | null {
    return this.#stored.subscriptions.find((one) => one.endpoint === endpoint) ?? null;
  }

  add(subscription: Subscription): void {
    this.#stored.subscriptions.push(subscription);
    this.#save();
  }

  /** Ends subscriptions and returns them. */
  end(isOver: (subscription: Subscription) => boolean): Subscription[] {
    const ended = this.#stored.subscriptions.filter(isOver);
    if (ended.length === 0) return [];
    this.#stored.subscriptions = this.#stored.subscriptions.filter((one) => !ended.includes(one));
    this.#save();
    return ended;
  }

  #keep(name: 'isRegistered' | 'isFollowed', is: boolean): void {
    if (is === this.#stored[name]) return;
    this.#stored[name] = is;
    this.#save();
  }

  #save(): void {
    writeJsonAtomic(this.#file, this.#stored, { secret: true });
  }
}

export async function askGateway(gateway: string, token: string, wish: PushWish): Promise<PushAddress> {
  const headers = { 'Content-Type': 'application/json' };
  const reply = await http(gateway, { method: 'POST', token, headers, body: JSON.stringify(wish) });
  if (!reply.ok) {
    console.error(`[push] push-gw subscribe HTTP ${reply.status}: ${reply.text().slice(0, 200)}`);
    throw new Error(`push-gw subscribe failed (${reply.status})`);
  }
  const { endpoint, keys } = reply.json() as Partial<PushAddress>;
  if (!endpoint) throw new Error('push-gw returned no endpoint');
  return { endpoint, keys: { p256dh: keys?.p256dh ?? '', auth: keys?.auth ?? '' } };
}

/**
 * Revokes the subscriptions at the service. Their sites find out on their next push. If the service can't be reached, it eventually drops
 * them itself.
 */
export async function leaveGateway(
  gateway: string,
  subscriptions: readonly Subscription[],
  token: string,
): Promise<void> {
  for (const { endpoint } of subscriptions) {
    if (URL.parse(endpoint)?.origin !== new URL(gateway).origin) continue; // don't send the token anywhere else
    await http(endpoint, { method: 'DELETE', token }).catch(() => {});
  }
}

/** The user id in a sign-in token, if there is one. Unlike the token, it doesn't change on renewal. */
export function subjectOf(token: string): string {
  try {
    const { sub } = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()) as { sub?: unknown };
    return typeof sub === 'string' ? sub : '';
  } catch {
    return '';
  }
}

const ownerOf = (token: string): string =>
  token &&
  createHash('sha256')
    .update(subjectOf(token) || token)
    .digest('base64url');

function readStored(value: unknown): Stored | null {
  const { owner, isRegistered, isFollowed, subscriptions } = value as Partial<Stored>;
  if (typeof owner !== 'string' || !Array.isArray(subscriptions)) return null;
  const texts = ({ endpoint, origin, scope, applicationServerKey }: Subscription) =>
    [endpoint, origin, scope, applicationServerKey].every((text) => typeof text === 'string');
  return {
    owner,
    isRegistered: isRegistered === true,
    isFollowed: isFollowed === true,
    subscriptions: subscriptions.filter((one) => one?.keys && texts(one)),
  };
}
