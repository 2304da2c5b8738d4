/**
 * All requests of unseen pages go through here. The proxy looks up each name, checks the address, and connects to exactly that address.
 * So neither a redirect, nor a picture in a page, nor a name that changes its address leads to this computer or its network.
 */
import { once } from 'node:events';
import { Agent, createServer, type IncomingMessage, request as forward, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { localHost } from '../base/http.ts';
import { farLookup, NearAddress } from '../base/near.ts';
import { refusal } from './private-hosts.ts';

export type FarProxy = {
  readonly port: number;
  /** Why a host was last unreachable, since the engine is not told. */
  failureOf(host: string): Error | undefined;
  close(): void;
};

/** Uses the proxy from the environment. */
let outside: Agent | null = null;

const MOST_FAILURES = 200;
/** Headers that concern only the connection between the page and this proxy. */
const OWN_HEADERS = ['proxy-connection', 'proxy-authorization', 'connection', 'keep-alive', 'te', 'upgrade'];

export async function startFarProxy(): Promise<FarProxy> {
  const failures = new Map<string, Error>();
  const sockets = new Set<Duplex>();
  const failed = (host: string, error: Error) => {
    failures.delete(host);
    failures.set(host, error instanceof NearAddress ? refusal(host) : error);
    if (failures.size > MOST_FAILURES) failures.delete(failures.keys().next().value!);
  };

  const server = createServer((asked, answer) => {
    const url = URL.parse(asked.url ?? '');
    if (url?.protocol !== 'http:') return void answer.destroy();
    pass(url, asked, answer, (error) => {
      failed(url.hostname, error);
      answer.destroy(); // our own response would look like the page
    });
  });
  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
  });
  server.on('connect', (asked, socket, head) => {
    const { hostname, port } = URL.parse(`https://${asked.url}`) ?? { hostname: '', port: '' };
    socket.on('error', () => {});
    wayTo(hostname, Number(port) || 443).then(
      (way) => {
        failures.delete(hostname);
        way.on('error', () => socket.destroy());
        way.on('close', () => way.readableEnded || socket.destroy());
        socket.on('close', () => way.destroy());
        if (socket.destroyed) return void way.destroy();
        socket.write('HTTP/1.1 200 Connection Established\r\n\r\n');
        if (head.length) way.write(head);
        way.pipe(socket).pipe(way);
      },
      (error: Error) => {
        failed(hostname, error);
        socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
      },
    );
  });
  server.unref();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  return {
    port: (server.address() as AddressInfo).port,
    failureOf: (host) => failures.get(host),
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}

/** If the system requires its own proxy, connect through that one, which also resolves the name. */
async function wayTo(hostname: string, port: number): Promise<Socket> {
  const place = placeOf(hostname, port);
  const outer = 'lookup' in place ? systemProxy(hostname) : null;
  if (!outer) {
    const way = connect(place);
    await once(way, 'connect');
    return way;
  }
  const { username, password } = outer;
  const login = Buffer.from(`${decodeURIComponent(username)}:${decodeURIComponent(password)}`).toString('base64');
  const asked = forward({
    host: outer.hostname,
    port: outer.port || 80,
    method: 'CONNECT',
    path: `${hostname}:${port}`,
    headers: { host: `${hostname}:${port}`, ...(username && { 'proxy-authorization': `Basic ${login}` }) },
  }).end();
  const [reply, way, head] = (await once(asked, 'connect')) as [IncomingMessage, Socket, Buffer];
  if (head.length) way.unshift(head);
  if (reply.statusCode === 200) return way;
  way.destroy();
  throw new Error(`The system's proxy refused ${hostname}: ${reply.statusCode} ${reply.statusMessage}`);
}

function systemProxy(hostname: string): URL | null {
  const { https_proxy, HTTPS_PROXY, no_proxy, NO_PROXY } = process.env;
  const isSpared = (no_proxy ?? NO_PROXY ?? '')
    .split(/[\s,]+/)
    .some((name) => name === '*' || (name && `.${hostname}`.endsWith(`.${name.replace(/^\*?\./, '')}`)));
  return isSpared ? null : URL.parse(https_proxy || HTTPS_PROXY || '');
}

function pass(url: URL, asked: IncomingMessage, answer: ServerResponse, fail: (error: Error) => void): void {
  const headers = Object.fromEntries(Object.entries(asked.headers).filter(([name]) => !OWN_HEADERS.includes(name)));
  try {
    const place = placeOf(url.hostname, Number(url.port) || 80);
    const request = forward({
      ...place,
      path: url.pathname + url.search,
      method: asked.method,
      headers,
      agent: 'lookup' in place ? (outside ??= new Agent({ proxyEnv: process.env })) : false,
    });
    request.on('error', fail);
    request.on('response', (reply) => {
      answer.writeHead(reply.statusCode ?? 502, reply.statusMessage, reply.headers);
      reply.pipe(answer);
      reply.on('error', () => answer.destroy());
    });
    answer.on('close', () => request.destroy());
    asked.pipe(request);
  } catch (error) {
    fail(error as Error);
  }
}

/** Names served on this machine for this run represent external sites and only reach their own two ports. */
function placeOf(hostname: string, port: number) {
  const local = localHost(hostname);
  if (!local) return { host: hostname.replace(/^\[|\]$/g, ''), port, lookup: farLookup(hostname) };
  const place = { 443: local.port, 80: local.plainPort }[port];
  if (!place) throw new NearAddress();
  return { host: local.address, port: place };
}
