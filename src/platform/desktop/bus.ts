/** A connection to the desktop's message bus (D-Bus): calls, signals, and objects that others call. */
import { connect as connectSocket, type Socket } from 'node:net';
import type { Unlisten } from '../events.ts';
import { socketPath } from './bus-address.ts';
import { plain, Reader, splitSignature, Writer } from './bus-wire.ts';

export { plain, Variant } from './bus-wire.ts';

export type Call = {
  to: string;
  path: string;
  iface: string;
  member: string;
  signature?: string;
  args?: unknown[];
  /** Milliseconds until the call fails; 0 waits forever, for questions that the user answers. */
  timeout?: number;
};
export type Signal = { sender: string; path: string; iface: string; member: string; args: unknown[] };

/** What an exported object answers. Property values are read on every request. */
export type Interface = {
  methods?: Record<string, { out?: string; run: (...args: unknown[]) => unknown }>;
  properties?: Record<string, { type: string; get: () => unknown }>;
};

export class BusError extends Error {
  override name = 'BusError';
  /** For example "org.freedesktop.DBus.Error.ServiceUnknown". */
  readonly code: string;
  constructor(code: string, message: string) {
    super(message || code);
    this.code = code;
  }
}

export interface Bus {
  /** Resolves with the answer's values; variants in it are unwrapped. */
  call(call: Call): Promise<unknown[]>;
  /** Subscribes to a signal of one service, even if the service starts later. */
  listen(
    match: { from?: string; path?: string; iface: string; member: string },
    listener: (signal: Signal) => void,
  ): Promise<Unlisten>;
  /** Exports an object on the bus; `null` interfaces remove it. */
  expose(path: string, interfaces: Record<string, Interface> | null): void;
  emit(path: string, iface: string, member: string, signature?: string, args?: unknown[]): void;
  /** Requests a name on the bus. Resolves to true if we own it now. */
  own(name: string): Promise<boolean>;
  disown(name: string): void;
  /** Whether a service runs or can be started. */
  has(name: string): Promise<boolean>;
  /** Reports right away whether a service is running, then whenever it starts or stops. */
  watch(name: string, listener: (running: boolean) => void): Promise<Unlisten>;
  close(): void;
}

const DAEMON = { to: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', iface: 'org.freedesktop.DBus' };
const STEP_MS = 100;
const PROPERTIES = 'org.freedesktop.DBus.Properties';
const CALL = 1,
  RETURN = 2,
  ERROR = 3,
  SIGNAL = 4;
const NO_REPLY = 1;
const FIELDS = { path: 1, iface: 2, member: 3, error: 4, replyTo: 5, to: 6, sender: 7, signature: 8 } as const;
const FIELD_TYPES = ['', 'o', 's', 's', 's', 'u', 's', 's', 'g', 'u'];

type Head = { [Name in keyof typeof FIELDS]?: Name extends 'replyTo' ? number : string };
type Message = Head & { type: number; flags: number; serial: number; body: unknown[] };

export async function connectBus(address: string, { timeout = 2000 } = {}): Promise<Bus> {
  const socket = connectSocket(socketPath(address));
  socket.unref(); // the connection alone must not keep the process running
  const bus = new Connection(socket);
  // The timeout is counted in steps: during startup, this process may be so busy that the answer has long arrived when the clock is
  // checked.
  let left = timeout / STEP_MS;
  const timer = setInterval(() => {
    if (--left <= 0) socket.destroy(new Error('The message bus is not responding'));
  }, STEP_MS);
  try {
    await bus.start();
    return bus;
  } catch (error) {
    socket.destroy();
    throw error;
  } finally {
    clearInterval(timer);
  }
}

class Connection implements Bus {
  readonly #socket: Socket;
  readonly #waiting = new Map<number, { resolve: (body: unknown[]) => void; reject: (error: Error) => void }>();
  readonly #listeners = new Set<(signal: Signal) => void>();
  readonly #objects = new Map<string, Record<string, Interface>>();
  #serial = 0;
  #rest: Buffer = Buffer.alloc(0);
  #ended: Error | null = null;

  constructor(socket: Socket) {
    this.#socket = socket;
    socket.on('error', (error) => this.#end(error));
    socket.on('close', () => this.#end(new Error('The message bus closed the connection')));
  }

  async start(): Promise<void> {
    const user = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex');
    this.#socket.write(`\0AUTH EXTERNAL ${user}\r\n`);
    const answer = await new Promise<string>((resolve, reject) => {
      this.#socket.once('data', (data) => resolve(String(data)));
      this.#socket.once('close', () => reject(this.#ended ?? new Error('The message bus closed the connection')));
    });
    if (!answer.startsWith('OK')) throw new Error('The message bus refused this user');
    this.#socket.write('BEGIN\r\n');
    this.#socket.on('data', (data) => this.#receive(data));
    await this.call({ ...DAEMON, member: 'Hello' });
  }

  call({ to, path, iface, member, signature = '', args = [], timeout = 5000 }: Call): Promise<unknown[]> {
    return new Promise((resolve, reject) => {
      if (this.#ended) return reject(this.#ended);
      const serial = this.#send(CALL, 0, { to, path, iface, member, signature }, args);
      const timer =
        timeout &&
        setTimeout(() => {
          this.#waiting.delete(serial);
          reject(new BusError('org.freedesktop.DBus.Error.NoReply', `${to} did not respond to ${member}`));
        }, timeout);
      this.#waiting.set(serial, {
        resolve: (body) => (clearTimeout(timer || undefined), resolve(body)),
        reject: (error) => (clearTimeout(timer || undefined), reject(error)),
      });
    });
  }

  async listen(
    match: { from?: string; path?: string; iface: string; member: string },
    listener: (signal: Signal) => void,
  ): Promise<Unlisten> {
    const rule = Object.entries({
      type: 'signal',
      sender: match.from,
      path: match.path,
      interface: match.iface,
      member: match.member,
    })
      .filter(([, value]) => value)
      .map(([key, value]) => `${key}='${value}'`)
      .join(',');
    // The bus matches the sender's well-known name; the signal itself only carries the unique one.
    const entry = (signal: Signal) => {
      if (signal.iface === match.iface && signal.member === match.member && (!match.path || signal.path === match.path))
        listener(signal);
    };
    this.#listeners.add(entry);
    await this.call({ ...DAEMON, member: 'AddMatch', signature: 's', args: [rule] });
    return () => {
      if (!this.#listeners.delete(entry)) return;
      this.call({ ...DAEMON, member: 'RemoveMatch', signature: 's', args: [rule] }).catch(() => {});
    };
  }

  expose(path: string, interfaces: Record<string, Interface> | null): void {
    if (interfaces) this.#objects.set(path, interfaces);
    else this.#objects.delete(path);
  }

  emit(path: string, iface: string, member: string, signature = '', args: unknown[] = []): void {
    if (!this.#ended) this.#send(SIGNAL, NO_REPLY, { path, iface, member, signature }, args);
  }

  async own(name: string): Promise<boolean> {
    const DO_NOT_QUEUE = 4;
    const [result] = await this.call({ ...DAEMON, member: 'RequestName', signature: 'su', args: [name, DO_NOT_QUEUE] });
    return result === 1 || result === 4; // became or already was the owner
  }

  disown(name: string): void {
    this.call({ ...DAEMON, member: 'ReleaseName', signature: 's', args: [name] }).catch(() => {});
  }

  async has(name: string): Promise<boolean> {
    const [[runs], [startable]] = await Promise.all([
      this.call({ ...DAEMON, member: 'NameHasOwner', signature: 's', args: [name] }),
      this.call({ ...DAEMON, member: 'ListActivatableNames' }),
    ]);
    return runs === true || (startable as string[]).includes(name);
  }

  async watch(name: string, listener: (running: boolean) => void): Promise<Unlisten> {
    const off = await this.listen(
      { from: DAEMON.to, iface: DAEMON.iface, member: 'NameOwnerChanged' },
      ({ args: [changed, , owner] }) => {
        if (changed === name) listener(owner !== '');
      },
    );
    const [running] = await this.call({ ...DAEMON, member: 'NameHasOwner', signature: 's', args: [name] });
    listener(running === true);
    return off;
  }

  close(): void {
    this.#end(new Error('The connection to the message bus was closed'));
    this.#socket.end();
  }

  #end(error: Error): void {
    this.#ended ??= error;
    for (const { reject } of this.#waiting.values()) reject(this.#ended);
    this.#waiting.clear();
  }

  #send(type: number, flags: number, head: Head, args: unknown[]): number {
    const body = new Writer();
    for (const [index, part] of splitSignature(head.signature ?? '').entries()) body.write(part, args[index]);
    const bytes = body.finish();
    const message = new Writer();
    const serial = ++this.#serial;
    for (const byte of [LITTLE, type, flags, 1]) message.write('y', byte);
    message.write('u', bytes.length);
    message.write('u', serial);
    message.write(
      'a(yv)',
      (Object.entries(head) as [keyof Head, unknown][])
        .filter(([, value]) => value !== undefined && value !== '')
        .map(([name, value]) => [FIELDS[name], { signature: FIELD_TYPES[FIELDS[name]], value }]),
    );
    message.align(8);
    this.#socket.write(Buffer.concat([message.finish(), bytes]));
    return serial;
  }

  #receive(data: Buffer): void {
    this.#rest = this.#rest.length ? Buffer.concat([this.#rest, data]) : data;
    try {
      while (this.#rest.length >= 16) {
        const little = this.#rest[0] === LITTLE;
        const read = (at: number) => (little ? this.#rest.readUInt32LE(at) : this.#rest.readUInt32BE(at));
        const bodyStart = Math.ceil((16 + read(12)) / 8) * 8;
        const end = bodyStart + read(4);
        if (this.#rest.length < end) return;
        const message = parse(this.#rest.subarray(0, end), little, bodyStart);
        this.#rest = this.#rest.subarray(end);
        this.#dispatch(message);
      }
    } catch (error) {
      this.#socket.destroy(error as Error); // out of sync with the bus: nothing after this can be read
    }
  }

  #dispatch(message: Message): void {
    if (message.type === CALL) return void this.#answer(message);
    if (message.type === SIGNAL) {
      const { sender = '', path = '', iface = '', member = '' } = message;
      const signal = { sender, path, iface, member, args: plain(message.body) as unknown[] };
      // Lets callers that wait for an earlier reply run first, since they may learn there what the signal is about.
      setImmediate(() => {
        for (const listener of [...this.#listeners]) listener(signal);
      });
      return;
    }
    const waiting = this.#waiting.get(message.replyTo ?? 0);
    this.#waiting.delete(message.replyTo ?? 0);
    if (message.type === RETURN) waiting?.resolve(plain(message.body) as unknown[]);
    if (message.type === ERROR) waiting?.reject(new BusError(message.error ?? '', String(message.body[0] ?? '')));
  }

  async #answer(message: Message): Promise<void> {
    const reply = { to: message.sender, replyTo: message.serial };
    try {
      const { signature, args } = await this.#run(message);
      if (!(message.flags & NO_REPLY)) this.#send(RETURN, NO_REPLY, { ...reply, signature }, args);
    } catch (error) {
      const code = error instanceof BusError ? error.code : 'org.freedesktop.DBus.Error.Failed';
      if (!this.#ended)
        this.#send(ERROR, NO_REPLY, { ...reply, error: code, signature: 's' }, [(error as Error).message]);
    }
  }

  async #run({ path = '', iface = '', member = '', body }: Message): Promise<{ signature: string; args: unknown[] }> {
    const interfaces = this.#objects.get(path);
    const args = plain(body) as unknown[];
    if (iface === 'org.freedesktop.DBus.Peer') return { signature: '', args: [] };
    if (!interfaces) throw new BusError('org.freedesktop.DBus.Error.UnknownObject', `There is nothing at ${path}`);
    if (iface === PROPERTIES) {
      const properties = interfaces[String(args[0])]?.properties ?? {};
      const variant = ({ type, get }: { type: string; get: () => unknown }) => ({ signature: type, value: get() });
      if (member === 'GetAll')
        return {
          signature: 'a{sv}',
          args: [Object.fromEntries(Object.entries(properties).map(([name, property]) => [name, variant(property)]))],
        };
      const property = properties[String(args[1])];
      if (member !== 'Get' || !property)
        throw new BusError(
          'org.freedesktop.DBus.Error.UnknownProperty',
          `${args[0]} has no property "${args[1]}" to ${member}`,
        );
      return { signature: 'v', args: [variant(property)] };
    }
    const method = interfaces[iface]?.methods?.[member];
    if (!method)
      throw new BusError('org.freedesktop.DBus.Error.UnknownMethod', `${path} has no method ${iface}.${member}`);
    const result = await method.run(...args);
    const signature = method.out ?? '';
    return { signature, args: splitSignature(signature).length > 1 ? (result as unknown[]) : [result] };
  }
}

const LITTLE = 'l'.charCodeAt(0);

function parse(bytes: Buffer, little: boolean, bodyStart: number): Message {
  const reader = new Reader(bytes, little);
  for (let index = 0; index < 4; index++) reader.read('y');
  reader.read('u');
  const serial = reader.read('u') as number;
  const fields = new Map(
    (reader.read('a(yv)') as [number, { value: unknown }][]).map(([code, variant]) => [code, variant.value]),
  );
  const head = Object.fromEntries(Object.entries(FIELDS).map(([name, code]) => [name, fields.get(code)])) as Head;
  const body = new Reader(bytes.subarray(bodyStart), little);
  return {
    ...head,
    type: bytes[1]!,
    flags: bytes[2]!,
    serial,
    body: splitSignature(head.signature ?? '').map((type) => body.read(type)),
  };
}
