/** Serves a made-up name and its subdomains from this machine, plain and over TLS, on free loopback ports. */
import { createServer as createPlainServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createSecureServer as createModernServer } from 'node:http2';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo, Server, Socket } from 'node:net';
import type { LocalHost } from '../src/shared/local-hosts.ts';
import { type Identity, publicKeyHash } from './certificate.ts';

/** `url` is the full address as the browser sent it; `respond` may answer at any time, or never. */
export type Exchange = { url: URL; request: IncomingMessage; response: ServerResponse };
export type Listening = { host: LocalHost; close(): Promise<void> };
export type ListenOptions = {
  upgrade?: (request: IncomingMessage, socket: Socket, head: Buffer) => void;
  /** Use HTTP/2, as most sites do. */
  modern?: boolean;
  /** Preferred ports, with and without TLS, if they are free. */
  ports?: number[];
};

export async function listen(
  name: string,
  server: Identity,
  ca: string,
  respond: (exchange: Exchange) => unknown,
  { upgrade, modern = false, ports = [] }: ListenOptions = {},
): Promise<Listening> {
  const answer = (scheme: string) => async (request: IncomingMessage, response: ServerResponse) => {
    // Concatenated, since "//other.test/" as one of our paths would otherwise be parsed as another host.
    const host = request.headers.host ?? request.headers[':authority'] ?? name;
    const url = request.url?.startsWith('/') && URL.parse(`${scheme}://${host}${request.url}`);
    if (!url) return void response.writeHead(400).end();
    try {
      await respond({ url, request, response });
    } catch (error) {
      console.error(`${request.method} ${url.origin}${url.pathname}:`, error);
      if (!response.headersSent) response.writeHead(500, { 'content-type': 'text/plain' });
      response.end('The page could not be created.');
    }
  };
  const identity = { key: server.key, cert: server.certificate };
  const secure = modern
    ? createModernServer(identity, answer('https') as never) // handlers see no difference between the two servers
    : createSecureServer(identity, answer('https'));
  const plain = createPlainServer(answer('http'));
  const sockets = new Set<Socket>();
  for (const each of [secure, plain]) {
    Object.assign(each, { keepAliveTimeout: 60_000 });
    each.on('connection', (socket: Socket) => {
      sockets.add(socket);
      socket.on('close', () => sockets.delete(socket));
    });
    if (upgrade) each.on('upgrade', upgrade);
  }
  const [port, plainPort] = await Promise.all([open(secure, ports[0]), open(plain, ports[1])]);
  return {
    host: { name, address: '127.0.0.1', port, plainPort, ca, spki: publicKeyHash(server.certificate) },
    close: async () => {
      const closed = [secure, plain].map((each) => new Promise((resolve) => each.close(resolve)));
      for (const socket of sockets) socket.destroy();
      await Promise.all(closed);
    },
  };
}

/** The server does not keep the process alive, since the program it serves decides when to exit. */
async function open(server: Server, wanted = 0): Promise<number> {
  const listen = (port: number) =>
    new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  await listen(wanted).catch(() => listen(0));
  server.unref();
  return (server.address() as AddressInfo).port;
}
