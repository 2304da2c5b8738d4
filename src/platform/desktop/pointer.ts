/**
 * The pointer's place on the screen, asked of the X server: pages only learn of it while it is over them. Under Wayland no
 * program may know.
 */
import { readFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Point } from '../window.ts';

const COOKIE = 'MIT-MAGIC-COOKIE-1';

/**
 * In the units of window bounds, of which `scale` says how many pixels one has. Null where there is no X server of this
 * machine, or it does not answer.
 */
export function createPointer(
  scale: () => number,
  env: Record<string, string | undefined> = process.env,
): () => Promise<Point | null> {
  const display = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? '')?.[1];
  if (!display || env.WAYLAND_DISPLAY) return async () => null;
  let server: Promise<XServer> | null = null;
  return async () => {
    try {
      server ??= XServer.open(display, cookie(display, env));
      const { x, y } = await (await server).pointer();
      return { x: Math.round(x / scale()), y: Math.round(y / scale()) };
    } catch {
      server = null; // the next question tries again
      return null;
    }
  };
}

/** The server wants the secret that the session's login wrote for it. */
function cookie(display: string, env: Record<string, string | undefined>): Buffer {
  let file: Buffer;
  try {
    file = readFileSync(env.XAUTHORITY || join(env.HOME || homedir(), '.Xauthority'));
  } catch {
    return Buffer.alloc(0); // a server that lets this user in without one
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

class XServer {
  readonly #socket: Socket;
  readonly #root: number;
  #waiting: ((answer: Buffer) => void)[] = [];
  #failed: ((error: Error) => void)[] = [];

  private constructor(socket: Socket, root: number) {
    this.#socket = socket;
    this.#root = root;
    let rest: Buffer = Buffer.alloc(0);
    socket.on('data', (data) => {
      for (rest = Buffer.concat([rest, data]); rest.length >= 32; rest = rest.subarray(32)) {
        this.#failed.shift();
        this.#waiting.shift()?.(rest.subarray(0, 32));
      }
    });
    socket.on('close', () => {
      for (const fail of this.#failed.splice(0)) fail(new Error('The X server closed the connection'));
    });
  }

  static open(display: string, secret: Buffer): Promise<XServer> {
    return new Promise((resolve, reject) => {
      const socket = connect(`/tmp/.X11-unix/X${display}`);
      socket.unref();
      socket.setTimeout(2000, () => socket.destroy(new Error('The X server does not answer')));
      socket.on('error', reject);
      const hello = Buffer.alloc(12 + (secret.length ? 20 + Math.ceil(secret.length / 4) * 4 : 0));
      hello.write('l'); // numbers start with their low byte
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
        const screens = 40 + Math.ceil(answer.readUInt16LE(24) / 4) * 4 + answer[29]! * 8; // after the maker's name and the pixel formats
        resolve(new XServer(socket, answer.readUInt32LE(screens)));
      });
    });
  }

  pointer(): Promise<Point> {
    const question = Buffer.alloc(8);
    question[0] = 38; // QueryPointer
    question.writeUInt16LE(2, 2);
    question.writeUInt32LE(this.#root, 4);
    return new Promise((resolve, reject) => {
      this.#failed.push(reject);
      this.#waiting.push((answer) =>
        answer[0] === 1
          ? resolve({ x: answer.readInt16LE(16), y: answer.readInt16LE(18) })
          : reject(new Error('The X server knows no pointer')),
      );
      this.#socket.write(question);
    });
  }
}
