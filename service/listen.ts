/** Serves a made-up name and its subdomains from this machine, plain and over TLS, on free loopback ports. */
import { createServer as createPlainServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo, Server, Socket } from 'node:net';
import type { LocalHost } from '../src/shared/local-hosts.ts';
import { type Identity, publicKeyHash } from './certificate.ts';

/** `url` is the full address as the browser wrote it; `respond` may answer whenever it likes, or never. */
export type Exchange = { url: URL; request: IncomingMessage; response: ServerResponse };
export type Listening = { host: LocalHost; close(): Promise<void> };

export async function listen(
  name: string,
  server: Identity,
  ca: string,
  respond: (exchange: Exchange) => unknown,
  upgrade?: (request: IncomingMessage, socket: Socket, head: Buffer) => void,
): Promise<Listening> {
  const answer = (scheme: string) => async (request: IncomingMessage, response: ServerResponse) => {
    // Put together as text: "//other.test/" as a path of ours would else count as another host.
    const url = request.url?.startsWith('/') && URL.parse(`${scheme}://${request.headers.host ?? name}${request.url}`);
    if (!url) return void response.writeHead(400).end();
    try {
      await respond({ url, request, response });
    } catch (error) {
      console.error(`${request.method} ${url.origin}${url.pathname}:`, error);
      if (!response.headersSent) response.writeHead(500, { 'content-type': 'text/plain' });
      response.end('The page could not be made.');
    }
  };
  const secure = createSecureServer({ key: server.key, cert: server.certificate }, answer('https'));
  const plain = createPlainServer(answer('http'));
  for (const each of [secure, plain]) {
    each.keepAliveTimeout = 60_000;
    if (upgrade) each.on('upgrade', upgrade);
  }
  const [port, plainPort] = await Promise.all([open(secure), open(plain)]);
  return {
    host: { name, address: '127.0.0.1', port, plainPort, ca, spki: publicKeyHash(server.certificate) },
    close: async () => {
      await Promise.all(
        [secure, plain].map(
          (each) =>
            new Promise<void>((resolve) => {
              each.close(() => resolve());
              each.closeAllConnections();
            }),
        ),
      );
    },
  };
}

/** The server does not keep the process alive: it serves a program that ends by itself. */
function open(server: Server): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port));
    server.unref();
  });
}
