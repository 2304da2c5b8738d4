/** Requests of the main process to the Quibnet service and to other outside servers. */

import { request as httpRequest, type IncomingMessage, Agent as PlainAgent } from 'node:http';
import { Agent, request as httpsRequest, type RequestOptions } from 'node:https';
import { isIP } from 'node:net';
import type { Duplex } from 'node:stream';
import type { LocalHost } from '../../shared/local-hosts.ts';
import { farLookup } from './near.ts';

export type HttpRequest = {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** Sent as "Authorization: Bearer …". Redirects are never followed with it. */
  token?: string | null;
  timeoutMs?: number;
  maxBytes?: number;
  maxRedirects?: number;
  signal?: AbortSignal;
  /** For addresses from untrusted sources: which of them may be on this machine or its network. Omitted: all. */
  mayBeNear?: (url: URL) => boolean;
};

export type HttpReply = {
  ok: boolean;
  status: number;
  url: string;
  headers: Record<string, string>;
  body: Buffer;
  text(): string;
  json(): unknown;
};

/** The response is longer than the caller accepts. */
export class TooLarge extends Error {}

/** Host names of the local service and of test sites. The engine gets the same list. */
export function setLocalHosts(next: LocalHost[]): void {
  localHosts = next;
  agent?.destroy();
  agent = null;
}

/** For our own programs that make requests themselves. */
export const knownLocalHosts = (): readonly LocalHost[] => localHosts;

/** Where a connection to this name really goes. For sockets that `http` below does not create, such as web sockets. */
export function localHost(hostname: string): LocalHost | null {
  const name = hostname.toLowerCase();
  return localHosts.find((host) => name === host.name || name.endsWith(`.${host.name}`)) ?? null;
}

/** Options that make any Node TLS client connect to a local name and trust its certificate, and nothing else. */
export function connectionOptions(
  hostname: string,
  port: number,
): { host: string; port: number; servername?: string; ca?: string[] } {
  const local = localHost(hostname);
  if (!local) return { host: hostname, port, ...(!isIP(hostname) && { servername: hostname }) };
  return { host: local.address, port: port === 443 ? local.port : port, servername: hostname, ca: [local.ca] };
}

/** Resolves with any status; rejects on a network failure, a timeout, an abort, or a body larger than `maxBytes`. */
export async function http(address: string, options: HttpRequest = {}): Promise<HttpReply> {
  const limit = AbortSignal.timeout(options.timeoutMs ?? 15_000);
  const signal = options.signal ? AbortSignal.any([options.signal, limit]) : limit;
  return follow(address, options, (url, asked) => once(url, asked, signal));
}

/** For bodies too large for memory: resolves with the headers, and the caller reads the body and closes it. There is no timeout. */
export async function httpStream(
  address: string,
  options: Omit<HttpRequest, 'timeoutMs' | 'maxBytes'> & { signal: AbortSignal },
): Promise<{ status: number; headers: Record<string, string>; body: IncomingMessage }> {
  return follow(address, options, async (url, asked) => {
    const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
    send(url, asked, options.signal).on('error', reject).on('response', resolve).end(asked.body);
    const body = await promise;
    return { status: body.statusCode ?? 0, headers: flat(body), body };
  });
}

/** The service's own format: JSON posted as {input}, answered as {result}. */
export function postJson(
  address: string,
  input: unknown,
  options: Omit<HttpRequest, 'method' | 'body'> = {},
): Promise<HttpReply> {
  return http(address, {
    ...options,
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...options.headers },
    body: JSON.stringify(input),
  });
}

/** The agent for connections to this host. For TLS connections that `http` above does not create, such as web sockets. */
export const agentFor = (host: string): Agent =>
  localHost(host)
    ? (agent ??= new LocalAgent({ keepAlive: true, maxSockets: 16 }))
    : (outside ??= new Agent({ keepAlive: true, maxSockets: 16, proxyEnv: process.env }));

let localHosts: LocalHost[] = [];
let agent: Agent | null = null;
/** Uses the proxy from the environment. */
let outside: Agent | null = null;
/**
 * Agents for requests that must not reach this machine or its network. They share no connections with the other agents, which may be
 * connected there.
 */
let far: { plain: PlainAgent; secure: Agent } | null = null;

class LocalAgent extends Agent {
  override createConnection(
    options: RequestOptions,
    callback?: (error: Error | null, stream: Duplex) => void,
  ): Duplex | null | undefined {
    const hostname = String(options.servername || options.host || options.hostname);
    return super.createConnection(
      { ...options, ...connectionOptions(hostname, Number(options.port) || 443) },
      callback,
    );
  }
}

async function follow<
  Reply extends { status: number; headers: Record<string, string>; body: Buffer | IncomingMessage },
>(address: string, options: HttpRequest, ask: (url: URL, options: HttpRequest) => Promise<Reply>): Promise<Reply> {
  const { maxRedirects = options.token ? 0 : 5 } = options;
  let url = new URL(address);
  for (let redirects = 0; ; redirects++) {
    const reply = await ask(url, options);
    const location = reply.headers.location;
    if (reply.status < 300 || reply.status >= 400 || !location || redirects >= maxRedirects) return reply;
    if ('destroy' in reply.body) reply.body.destroy();
    const next = new URL(location, url);
    if (next.protocol !== 'https:' && next.protocol !== url.protocol)
      throw new Error('Refused a redirect to an insecure address.');
    url = next;
    if (reply.status === 303 || (reply.status < 303 && options.method === 'POST'))
      options = { ...options, method: 'GET', body: undefined };
  }
}

function send(url: URL, { method = 'GET', headers = {}, body, token, mayBeNear }: HttpRequest, signal: AbortSignal) {
  if (url.protocol !== 'https:' && url.protocol !== 'http:') throw new Error(`Unsupported address: ${url.protocol}`);
  const sent = {
    method,
    signal,
    headers: {
      ...headers,
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(body !== undefined && { 'Content-Length': String(Buffer.byteLength(body)) }),
    },
  };
  if (mayBeNear && !localHost(url.hostname) && !mayBeNear(url)) {
    const shared = { keepAlive: true, maxSockets: 16, proxyEnv: process.env };
    far ??= { plain: new PlainAgent(shared), secure: new Agent(shared) };
    const lookup = farLookup(url.hostname);
    return url.protocol === 'https:'
      ? httpsRequest(url, { ...sent, lookup, agent: far.secure })
      : httpRequest(url, { ...sent, lookup, agent: far.plain });
  }
  return url.protocol === 'https:'
    ? httpsRequest(url, { ...sent, agent: agentFor(url.hostname) })
    : httpRequest(url, sent);
}

function once(url: URL, options: HttpRequest, signal: AbortSignal): Promise<HttpReply> {
  const { maxBytes = 8 * 1024 * 1024 } = options;
  return new Promise((resolve, reject) => {
    const fail = (error: Error) => reject(signal.aborted && signal.reason instanceof Error ? signal.reason : error);
    const request = send(url, options, signal);
    request.on('error', fail);
    request.on('response', (response) => {
      const chunks: Buffer[] = [];
      let size = 0;
      const limit = (bytes: number) => {
        if (bytes <= maxBytes) return;
        reject(new TooLarge(`The response is larger than ${maxBytes} bytes.`));
        request.destroy();
      };
      limit(Number(response.headers['content-length'] ?? 0));
      response.on('data', (chunk: Buffer) => {
        size += chunk.length;
        chunks.push(chunk);
        limit(size);
      });
      response.on('error', fail);
      response.on('aborted', () => fail(new Error('The connection was closed before the response was complete.')));
      response.on('end', () => {
        const content = Buffer.concat(chunks);
        const status = response.statusCode ?? 0;
        resolve({
          ok: status >= 200 && status < 300,
          status,
          url: url.href,
          headers: flat(response),
          body: content,
          text: () => content.toString('utf8'),
          json: () => JSON.parse(content.toString('utf8')) as unknown,
        });
      });
    });
    request.end(options.body);
  });
}

const flat = ({ headers }: IncomingMessage): Record<string, string> =>
  Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, Array.isArray(value) ? value.join(', ') : (value ?? '')]),
  );
