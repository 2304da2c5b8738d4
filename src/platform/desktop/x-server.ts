/** The few things that we ask the desktop's X server, in its own protocol. Under Wayland, no program can ask them. */
import { readFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Point } from '../window.ts';

type Env = Record<string, string | undefined>;
type Answer = { resolve(answer: Buffer): void; reject(error: Error): void };

const COOKIE = 'MIT-MAGIC-COOKIE-1';
/** Atoms that the server predefines. */
const WINDOW = 33;
const TRANSIENT_FOR = 68;
const LONGEST_NAME = 1024;
/** An event, and the mask for those who hear of it: the window manager. */
const UNMAP_NOTIFY = 18;
const SUBSTRUCTURE = 0x180000;
const INPUT_ONLY = 2;
const RIGHT_BUTTON = 3;
const ANY_KEYS = 0x8000;
const ASYNCHRONOUS = 0x0101;
const LARGEST = 0x7fff;
const SHAPE_RECTANGLES = 1;
const [SET, ADD, TAKE_OUT] = [0, 1, 3];

const pair = (low: number, high: number) => (low & 0xffff) | (high << 16);

function named(name: string): Buffer {
  const text = Buffer.alloc(4 + Math.ceil(name.length / 4) * 4);
  text.writeUInt16LE(name.length);
  text.write(name, 4);
  return text;
}

/** Null if there is no local X server. After a failure, the next call tries again. */
export function xServerOf(env: Env = process.env): (() => Promise<XServer>) | null {
  const display = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? '')?.[1];
  if (!display || env.WAYLAND_DISPLAY) return null;
  let server: Promise<XServer> | null = null;
  return () => {
    const opened = (server ??= XServer.open(display, cookie(display, env)));
    const forget = () => {
      if (server === opened) server = null;
    };
    opened.then(({ closed }) => closed.then(forget), forget);
    return opened;
  };
}

/** Reads the secret that the login session wrote for the server, which requires it. */
function cookie(display: string, env: Env): Buffer {
  let file: Buffer;
  try {
    file = readFileSync(env.XAUTHORITY || join(env.HOME || homedir(), '.Xauthority'));
  } catch {
    return Buffer.alloc(0); // for a server that lets this user in without a secret
  }
  let at = 0;
  const next = () => {
    const length = file.readUInt16BE(at);
    at += 2 + length;
    return file.subarray(at - length, at);
  };
  while (at < file.length) {
    at += 2; // kind of address
    next();
    const [number, name, data] = [next().toString(), next().toString(), next()];
    if ((number === display || number === '') && name === COOKIE) return data;
  }
  return Buffer.alloc(0);
}

export class XServer {
  readonly closed: Promise<void>;
  readonly #socket: Socket;
  readonly #root: number;
  /** The last number that we gave to a window of our own. */
  #lastWindow: number;
  /** Requests that wait for a reply, by sequence number. The server returns only its lower half. */
  readonly #waiting = new Map<number, Answer>();
  readonly #names = new Map<string, Promise<number>>();
  #requests = 0;
  #shapeRequests: Promise<number> | null = null;

  private constructor(socket: Socket, root: number, firstWindow: number) {
    this.#socket = socket;
    this.#root = root;
    this.#lastWindow = firstWindow;
    let rest: Buffer = Buffer.alloc(0);
    socket.on('data', (data) => {
      rest = Buffer.concat([rest, data]);
      while (rest.length >= 32) {
        const size = 32 + (rest[0] === 1 ? rest.readUInt32LE(4) * 4 : 0); // only replies are longer
        if (rest.length < size) return;
        this.#heard(rest.subarray(0, size));
        rest = rest.subarray(size);
      }
    });
    this.closed = new Promise((resolve) => {
      socket.on('close', () => {
        resolve();
        for (const { reject } of this.#waiting.values()) reject(new Error('The X server closed the connection'));
      });
    });
  }

  static open(display: string, secret: Buffer): Promise<XServer> {
    return new Promise((resolve, reject) => {
      const socket = connect(`/tmp/.X11-unix/X${display}`);
      socket.unref();
      socket.setTimeout(2000, () => socket.destroy(new Error('The X server is not responding')));
      socket.on('error', reject);
      const hello = Buffer.alloc(12 + (secret.length ? 20 + Math.ceil(secret.length / 4) * 4 : 0));
      hello.write('l'); // little-endian
      hello.writeUInt16LE(11, 2);
      if (secret.length) {
        hello.writeUInt16LE(COOKIE.length, 6);
        hello.writeUInt16LE(secret.length, 8);
        hello.write(COOKIE, 12);
        secret.copy(hello, 32);
      }
      socket.write(hello);
      let answer: Buffer = Buffer.alloc(0);
      socket.on('data', function read(data) {
        answer = Buffer.concat([answer, data]);
        if (answer.length < 8 || answer.length < 8 + answer.readUInt16LE(6) * 4) return;
        socket.off('data', read);
        socket.setTimeout(0);
        if (answer[0] !== 1) return socket.destroy(new Error('The X server refused this program'));
        const screens = 40 + Math.ceil(answer.readUInt16LE(24) / 4) * 4 + answer[29]! * 8; // after the vendor's name and the pixel formats
        resolve(new XServer(socket, answer.readUInt32LE(screens), answer.readUInt32LE(12)));
      });
    });
  }

  async pointer(): Promise<Point> {
    const answer = await this.#ask(38, [this.#root]);
    return { x: answer.readInt16LE(16), y: answer.readInt16LE(18) };
  }

  /** Finds a window on the desktop by part of its title. */
  async windowNamed(part: string): Promise<number | null> {
    const [list, name] = await Promise.all(['_NET_CLIENT_LIST', '_NET_WM_NAME'].map((text) => this.#number(text)));
    const windows = await this.#property(this.#root, list!);
    for (let at = windows.length - 4; at >= 0; at -= 4) {
      const window = windows.readUInt32LE(at);
      const title = await this.#property(window, name!).catch(() => ''); // just closed
      if (title.toString().includes(part)) return window;
    }
    return null;
  }

  /** Window managers keep a window with a parent above that parent. */
  setParent(window: number, parent: number): void {
    this.#send(18, [window, TRANSIENT_FOR, WINDOW, 32, 1, parent]);
  }

  /** Takes a window off the desktop, and out of its taskbar, while its program still has it. */
  withdraw(window: number): void {
    this.#send(10, [window]);
    // A minimized window is not on the screen anyway, so its window manager has to be told.
    this.#send(25, [this.#root, SUBSTRUCTURE, UNMAP_NOTIFY, this.#root, window, 0, 0, 0, 0, 0]);
  }

  /**
   * Puts an invisible window over another one and closes it with that. Where it has a shape, it keeps right clicks from the other one, and
   * lets everything else through.
   */
  async shieldFromRightClicks(window: number): Promise<number> {
    const shapes = await this.#shapes();
    const shield = ++this.#lastWindow;
    this.#send(1, [shield, window, 0, pair(LARGEST, LARGEST), pair(0, INPUT_ONLY), 0, 0]);
    this.#send(shapes, [SET, shield, 0], SHAPE_RECTANGLES); // none so far
    this.#send(28, [shield, pair(0, ASYNCHRONOUS), 0, 0, pair(RIGHT_BUTTON, ANY_KEYS)]);
    this.#send(8, [shield]);
    return shield;
  }

  /** Each part is added to those before it, or taken out of them. */
  async shape(
    window: number,
    parts: [isAdded: boolean, x: number, y: number, width: number, height: number][],
  ): Promise<void> {
    const shapes = await this.#shapes();
    this.#send(shapes, [SET, window, 0], SHAPE_RECTANGLES);
    for (const [isAdded, x, y, width, height] of parts)
      this.#send(shapes, [isAdded ? ADD : TAKE_OUT, window, 0, pair(x, y), pair(width, height)], SHAPE_RECTANGLES);
  }

  isThere(window: number): Promise<boolean> {
    return this.#ask(14, [window]).then(
      () => true,
      () => false,
    );
  }

  /** The number that requests about shapes have on this server. */
  async #shapes(): Promise<number> {
    this.#shapeRequests ??= this.#ask(98, named('SHAPE')).then((answer) => answer[9]!);
    const number = await this.#shapeRequests;
    if (number === 0) throw new Error('The X server has no shaped windows');
    return number;
  }

  async #property(window: number, name: number): Promise<Buffer> {
    const answer = await this.#ask(20, [window, name, 0, 0, LONGEST_NAME]);
    return answer.subarray(32, 32 + answer.readUInt32LE(16) * (answer[1]! / 8));
  }

  #number(name: string): Promise<number> {
    const known = this.#names.get(name) ?? this.#ask(16, named(name)).then((answer) => answer.readUInt32LE(8));
    this.#names.set(name, known);
    return known;
  }

  #ask(kind: number, details: number[] | Buffer): Promise<Buffer> {
    return new Promise((resolve, reject) => {
      this.#waiting.set(this.#send(kind, details), { resolve, reject });
    });
  }

  #send(kind: number, details: number[] | Buffer, more = 0): number {
    const rest = Array.isArray(details) ? Buffer.from(new Uint32Array(details).buffer) : details;
    const head = Buffer.from([kind, more, 0, 0]);
    head.writeUInt16LE(1 + rest.length / 4, 2);
    this.#socket.write(Buffer.concat([head, rest]));
    this.#requests = (this.#requests + 1) & 0xffff;
    return this.#requests;
  }

  #heard(message: Buffer): void {
    if (message[0]! > 1) return; // an event, not a reply
    const number = message.readUInt16LE(2);
    const waiting = this.#waiting.get(number);
    this.#waiting.delete(number);
    if (message[0] === 1) waiting?.resolve(message);
    else waiting?.reject(new Error(`The X server refused a request (${message[1]})`));
  }
}
