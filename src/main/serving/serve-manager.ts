/** Small servers on this machine's own address, with which a web app shows the files of a folder. */
import type { FileHandle } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { type CapabilityGate, openRegular } from '../daemon/index.ts';
import type { Life } from './life.ts';
import { isOwnUser } from './own-user.ts';
import { parseRange } from './range.ts';

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
};

const contentType = (path: string): string => CONTENT_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream';

/** The chunk size for sending files. With smaller chunks, a movie would spend more time on overhead than on its data. */
const PIECE_BYTES = 512 * 1024;

const addressOf = (port: number): string => `http://127.0.0.1:${port}`;

type Gate = Pick<CapabilityGate, 'checkServe' | 'resolveProcessCwd' | 'resolveServed'>;

/** The servers of one web app. */
export class ServeManager {
  readonly #origin: string;
  readonly #gate: Gate;
  readonly #servers = new Map<number, Server>();

  constructor(origin: string, gate: Gate) {
    this.#origin = origin;
    this.#gate = gate;
  }

  async serve({ dir }: { dir?: string | undefined }, life: Life): Promise<{ port: number; url: string }> {
    this.#gate.checkServe(this.#origin);
    const folder = await this.#gate.resolveProcessCwd(this.#origin, dir);
    const server = createServer((request, response) => void this.#answer(folder, request, response));
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject).listen(0, '127.0.0.1', resolve);
    });
    const { port } = server.address() as AddressInfo;
    this.#servers.set(port, server);
    server.on(
      'close',
      life(() => this.unserve(port)),
    );
    return { port, url: addressOf(port) };
  }

  /** Closes the server. Responses in progress are still sent. */
  unserve(port: number): void {
    this.#servers.get(port)?.close();
    this.#servers.delete(port);
  }

  async #answer(folder: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { host, origin, range: wanted } = request.headers;
    // Another site could point its own domain at this machine and read the files as its own. So only the plain address is answered.
    const isMeant = host === `127.0.0.1:${request.socket.localPort}` && (await isOwnUser(request.socket));
    if (!isMeant) return void response.writeHead(403).end();
    const isOurs = [...this.#servers.keys()].some((port) => origin === addressOf(port));
    const headers = { 'access-control-allow-origin': isOurs ? origin : this.#origin, vary: 'origin' };
    try {
      const path = decodeURIComponent((request.url ?? '/').split('?')[0]!);
      const place = await this.#gate.resolveServed(
        this.#origin,
        folder,
        path === '/' ? 'index.html' : path.replace(/^\/+/, ''),
      );
      await using file = await openRegular(place);
      const { size } = await file.stat();
      const about = { ...headers, 'content-type': contentType(place), 'accept-ranges': 'bytes' };
      const range = parseRange(wanted, size);
      if (range === 'unsatisfiable') {
        response.writeHead(416, { ...about, 'content-range': `bytes */${size}` }).end();
        return;
      }
      const { start, end } = range ?? { start: 0, end: size - 1 };
      response.writeHead(range ? 206 : 200, {
        ...about,
        'content-length': end - start + 1,
        ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
      });
      if (request.method === 'HEAD' || size === 0) response.end();
      else await send(file, { start, end }, response);
    } catch {
      if (response.headersSent) response.destroy();
      else response.writeHead(404, { ...headers, 'content-type': 'text/plain' }).end('not found');
    }
  }
}

/** In chunks, as fast as the other side accepts them. */
async function send(file: FileHandle, part: { start: number; end: number }, response: ServerResponse): Promise<void> {
  const content = file.createReadStream({ ...part, autoClose: false, highWaterMark: PIECE_BYTES });
  await pipeline(content, response, { end: false });
  // The file got shorter: don't keep the client waiting for the rest.
  if (content.bytesRead <= part.end - part.start) response.destroy();
  else response.end();
}
