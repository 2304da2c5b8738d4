/** The socket between a device and the service. Tests make it misbehave by the name of a request. */
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { setImmediate } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { type DeviceFrame, NOT_SIGNED_IN, type ServiceFrame, SOCKET_PATH } from '../src/shared/service-socket.ts';
import { deviceRules } from './devices.ts';
import { type Change, Documents } from './documents.ts';
import type { Account, Store } from './store.ts';

/**
 * How a request fails. `delay` in milliseconds comes first. "drop" ignores the request, "lost" carries it out but disconnects before
 * answering, "refuse" answers with an error, and "late" carries it out, then repeats it after the next request of the same name, like a
 * connection that was presumed dead.
 */
export type SocketBehaviour = { delay?: number; fault?: 'drop' | 'lost' | 'refuse' | 'late' };
type Ask = Extract<DeviceFrame, { ask: number }>;

/** Requests unrelated to sync, such as those of web apps. */
export type Answers = Record<string, (input: never, account: Account) => unknown>;

export class DeviceSockets {
  readonly #store: Store;
  readonly #file: string | undefined;
  readonly #answers: Answers;
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 * 1024 });
  readonly #behaviours = new Map<string, SocketBehaviour>();
  readonly #late = new Map<string, () => void>();
  readonly #lines = new Map<WebSocket, string>();
  #documents: Documents | null = null;
  #isDown = false;

  constructor(store: Store, file: string | undefined, answers: Answers = {}) {
    this.#store = store;
    this.#file = file;
    this.#answers = answers;
  }

  /** What devices have stored. Opened when the first device connects, since most browser starts on this machine should not wait for it. */
  get documents(): Documents {
    return (this.#documents ??= new Documents(this.#file));
  }

  behave(name: string, behaviour?: SocketBehaviour): void {
    if (behaviour) this.#behaviours.set(name, behaviour);
    else this.#behaviours.delete(name);
  }

  async change(collection: string): Promise<void> {
    await new Promise<void>((resolve) => {
      const stop = this.documents.onChange((change) => {
        if (change.collection !== collection) return;
        stop();
        resolve();
      });
    });
    await setImmediate(); // by now, the devices have been told
    const lines = [...this.#lines.keys()];
    for (const line of lines) line.ping(); // answered in order
    await Promise.allSettled(lines.map((line) => Promise.race([once(line, 'pong'), once(line, 'close')])));
  }

  /** While true, devices can't connect, and existing connections are dropped. */
  setDown(isDown: boolean): void {
    this.#isDown = isDown;
    if (isDown) for (const line of this.#lines.keys()) line.terminate();
  }

  /** Deletes everything, as if the service's disk had been replaced. */
  forget(): void {
    for (const line of this.#lines.keys()) line.terminate();
    for (const { id } of this.#store.people()) this.documents.atOnce(() => this.documents.empty(id));
  }

  forgetAccount(userId: string): void {
    for (const [line, owner] of this.#lines) if (owner === userId) line.terminate();
    this.documents.forget(userId);
  }

  code(person: string): string {
    const known = this.#store.people().find(({ name }) => name === person);
    return (known && this.documents.code(known.id)?.code) ?? '';
  }

  /** Returns false if the connection is not meant for this socket. */
  upgrade(request: IncomingMessage, socket: Socket, head: Buffer): boolean {
    const url = URL.parse(request.url ?? '', 'https://x');
    if (url?.pathname !== SOCKET_PATH) return false;
    if (this.#isDown) socket.destroy();
    else
      this.#server.handleUpgrade(request, socket, head, (line) => {
        line.on('error', () => line.terminate());
        this.#serve(line, url.searchParams.get('token') ?? '');
      });
    return true;
  }

  close(): void {
    for (const line of this.#lines.keys()) line.terminate();
    this.#documents?.close();
    this.#documents = null;
  }

  #serve(line: WebSocket, token: string): void {
    /** Refuses the connection, even if the user has only signed out since it was opened. */
    const refuse = () => line.close(NOT_SIGNED_IN, 'Sign in first.');
    const account = this.#store.account(token);
    if (!account) return refuse();
    const { userId } = account;
    const tracked = new Map<number, { collection: string; part: string }>();
    const tell = (frame: ServiceFrame) => {
      if (!this.#store.account(token)) refuse();
      else if (line.readyState === line.OPEN) line.send(JSON.stringify(frame));
    };
    /** Thousands of documents in one message would hold up everything else the device does. */
    const tellChange = (track: number, { whole, put, remove }: Pick<Change, 'whole' | 'put' | 'remove'>) => {
      for (let at = 0; at === 0 || at < put.length; at += MOST_AT_ONCE) {
        const more = at + MOST_AT_ONCE < put.length;
        const first = at === 0;
        tell({
          track,
          whole: whole && first,
          put: put.slice(at, at + MOST_AT_ONCE),
          remove: first ? remove : [],
          more,
        });
      }
    };
    const stop = this.documents.onChange((change: Change) => {
      if (change.userId !== userId) return;
      for (const [track, { collection, part }] of tracked)
        if (collection === change.collection && part === change.part) tellChange(track, change);
    });
    this.#lines.set(line, userId);
    line.on('close', () => {
      stop();
      this.#lines.delete(line);
    });
    line.on('message', (data) => {
      const frame = readFrame(String(data));
      if (!frame) return line.close(1003);
      if (!this.#store.account(token)) refuse();
      else if ('ask' in frame) void this.#answer(frame, account, line, tell);
      else if ('untrack' in frame) tracked.delete(frame.untrack);
      else if ('track' in frame && FOLLOWED.has(frame.collection)) {
        const place = { collection: frame.collection, part: String(frame.keys?.sessionId ?? '') };
        tracked.set(frame.track, place);
        tellChange(frame.track, { whole: true, put: this.documents.all({ userId, ...place }), remove: [] });
      }
    });
    tell({ welcome: { user: { userId }, storage: this.documents.storage(userId) } });
  }

  async #answer(frame: Ask, account: Account, line: WebSocket, tell: (frame: ServiceFrame) => void): Promise<void> {
    const { ask: answer, name, input } = frame;
    const { delay = 0, fault } = this.#behaviours.get(name) ?? {};
    if (delay) await new Promise((resolve) => setTimeout(resolve, delay).unref());
    if (fault === 'drop' || !this.#documents) return;
    if (fault === 'refuse') return tell({ answer, error: 'The service ran into a problem.' });
    const late = this.#late.get(name);
    this.#late.delete(name);
    try {
      const result = await this.#carryOut(name, input, account);
      if (fault === 'lost') return line.terminate();
      tell({ answer, result });
      // The account now has new storage. All its devices, including this one, find out when they reconnect.
      if (name === 'keyAnchorDestroyConfirm' && (result as { ok: boolean }).ok)
        for (const [other, userId] of this.#lines) if (userId === account.userId) other.close(1012);
    } catch (error) {
      tell({ answer, error: (error as Error).message });
    }
    late?.();
    if (fault === 'late') this.#late.set(name, () => void this.#carryOut(name, input, account).catch(() => {}));
  }

  async #carryOut(name: string, input: unknown, account: Account): Promise<unknown> {
    const { userId } = account;
    if (Object.hasOwn(this.#answers, name)) return this.#answers[name]!(input as never, account);
    if (!Object.hasOwn(deviceRules, name)) throw new Error(`[Router] "${name}" is not registered.`);
    const rule = deviceRules[name as keyof typeof deviceRules];
    return this.documents.atOnce(() => rule((input ?? {}) as never, { userId, documents: this.documents }));
  }
}

function readFrame(text: string): DeviceFrame | null {
  try {
    const frame = JSON.parse(text);
    return typeof frame === 'object' ? frame : null;
  } catch {
    return null;
  }
}

const MOST_AT_ONCE = 250;
const FOLLOWED = new Set([
  'dockSession',
  'dockDoc',
  'dockEnvelope',
  'cookieJar',
  'passkey',
  'enrollRequest',
  'debugLogSession',
]);
