/**
 * The Quibnet service on this computer: sign-in, home page, apps, account, and the requests that the browser makes. It is small but
 * real: everything that people see works. Tests read what it has received and can make it misbehave.
 */
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import type { LocalHost } from '../src/shared/local-hosts.ts';
import { answerApi, proxyRequest } from './api.ts';
import { AppItems } from './app-items.ts';
import { answerCodeHost } from './code-host.ts';
import { type CodingSite, codingSite } from './coding.ts';
import { DeviceSockets, type SocketBehaviour } from './device-socket.ts';
import { type Exchange, listen } from './listen.ts';
import { answerPage } from './pages.ts';
import { Push } from './push.ts';
import { answerRelease } from './releases.ts';
import { rendezvous } from './rendezvous.ts';
import { speechSocket } from './speech.ts';
import { Store } from './store.ts';
import { answerTool } from './tools.ts';

export type Received = {
  method: string;
  host: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: string;
};

/** `delay` in milliseconds comes first; "hang" never answers, "rubbish" answers 200 with invalid JSON. */
export type Behaviour = {
  delay?: number;
  status?: number;
  body?: string;
  headers?: Record<string, string>;
  fault?: 'hang' | 'reset' | 'rubbish';
};

export type Service = {
  readonly host: LocalHost;
  readonly origin: string;
  /** All requests in order of arrival, if started with `keepsRequests`; clear it between steps of a test. */
  readonly received: Received[];
  /** Overrides how the service answers a path; without a behavior, the path works normally again. */
  behave(path: string, behaviour?: Behaviour): void;
  /** Signs in as the sign-in page would; the token is the value of the sign-in cookie. */
  signIn(name: string): string;
  signOut(token: string): void;
  signOutAll(): void;
  /** Deletes what the service keeps for a person, except what they wrote to others. */
  forget(userId: string): Promise<void>;
  readonly push: Pick<Push, 'send' | 'cut'>;
  /** What devices store with the service and tell each other over their socket. */
  readonly devices: {
    /** Overrides how a device request is answered; without a behavior, it works normally again. */
    behave(name: string, behaviour?: SocketBehaviour): void;
    setDown(isDown: boolean): void;
    /**
     * Resolves after something in this collection has changed and all devices have heard of it; call this before the step that causes it.
     * Requests that a device repeats, such as after quitting before the answer, change nothing.
     */
    change(collection: string): Promise<void>;
    /** Deletes everything that accounts have stored. */
    forget(): void;
    /** The last code emailed to this user. Devices request one before steps that must not happen by accident. */
    code(person: string): string;
  };
  /** Turns waiting for a device, and their results. */
  readonly coding: Pick<CodingSite, 'put' | 'docs'>;
  close(): Promise<void>;
};

const MAX_BODY = 8 * 1024 * 1024;

export async function startService({
  name = 'quibnet.test',
  file,
  releases = '',
  keepsRequests = false,
}: {
  name?: string;
  file?: string;
  /** The folder with newer versions of the browser. */
  releases?: string;
  /** For tests only: otherwise any page could fill up the service's memory. */
  keepsRequests?: boolean;
} = {}): Promise<Service> {
  const store = new Store(name, file);
  const push = new Push(store);
  const speech = speechSocket(store);
  const received: Received[] = [];
  const behaviours = new Map<string, Behaviour>();

  const respond = async (exchange: Exchange) => {
    const { url, request, response } = exchange;
    if (!isWithin(url.hostname, name)) return response.writeHead(421).end(); // requested under a foreign host name
    if (url.protocol === 'http:')
      return response.writeHead(308, { location: `https://${url.host}${url.pathname}${url.search}` }).end();
    if (isFromElsewhere(request, name)) return response.writeHead(403, { connection: 'close' }).end();
    if (isFromBrowser(request)) {
      response.setHeader('access-control-allow-origin', request.headers.origin!);
      if (request.method === 'OPTIONS')
        return response.writeHead(204, { 'access-control-allow-headers': 'authorization, content-type' }).end();
    }
    const bytes = await readBody(exchange);
    if (bytes === null) return;
    const body = bytes.toString('utf8');
    if (keepsRequests)
      received.push({
        method: request.method ?? 'GET',
        host: url.hostname,
        path: url.pathname,
        query: url.searchParams,
        headers: request.headers,
        body,
      });
    const behaviour = behaviours.get(url.pathname);
    if (behaviour && (await misbehave(behaviour, exchange))) return;
    const call = {
      ...exchange,
      body,
      bytes,
      store,
      devices,
      items,
      name,
      subdomain: url.hostname === name ? '' : url.hostname.slice(0, -name.length - 1),
    };
    const isAnswered =
      answerTool(call) ||
      (await answerCodeHost(call)) ||
      (await answerApi(call)) ||
      (await push.answer(call)) ||
      items.answer(call) ||
      (call.subdomain === 'chat' && (await import('./chat.ts')).answerChat(call, push)) ||
      (await answerPage(call)) ||
      (await answerRelease(call, releases));
    if (!isAnswered) {
      response.writeHead(404, { 'content-type': 'text/plain' }).end('There is no such page.');
    }
  };

  const devices = new DeviceSockets(store, file?.replace(/(\.json)?$/, '-documents.db'), {
    proxyRequest: (request) => proxyRequest(name, request),
  });
  const items = new AppItems(store, name, file?.replace(/(\.json)?$/, '-items.sqlite'));
  const [meeting, coding] = [rendezvous(store, name), codingSite(store, name)];
  const sockets = [
    push.connect.bind(push),
    coding.upgrade.bind(coding),
    devices.upgrade.bind(devices),
    items.upgrade.bind(items),
    meeting.upgrade.bind(meeting),
    speech,
  ];
  const { host, close } = await listen(name, store.server, store.ca, respond, {
    upgrade: (...request) => void sockets.some((serve) => serve(...request)),
    ports: store.ports,
  });
  store.ports = [host.port, host.plainPort!];
  return {
    host,
    origin: `https://${name}`,
    received,
    push,
    devices,
    coding,
    close: async () => {
      devices.close();
      meeting.close();
      coding.close();
      await close();
      items.close();
    },
    behave: (path, behaviour) => void (behaviour ? behaviours.set(path, behaviour) : behaviours.delete(path)),
    signIn: (person) => store.signIn(person),
    signOut: (token) => store.signOut(token),
    signOutAll: () => store.signOutAll(),
    async forget(userId) {
      const account = store.accountOf(userId);
      if (!account) return;
      const { chatsOf } = await import('./chat.ts');
      items.forget(userId);
      devices.forgetAccount(userId);
      store.forget(userId, { keepsName: chatsOf(store).forget(account) });
    },
  };
}

const isWithin = (host: string, name: string): boolean => host === name || host.endsWith(`.${name}`);

/**
 * Whether another site's page sent a request that could change something: such pages may only link here. Browsers always include the origin
 * with these requests.
 */
function isFromElsewhere(request: IncomingMessage, name: string): boolean {
  const { method, headers } = request;
  const { origin } = headers;
  if (method === 'GET' || method === 'HEAD' || origin === undefined || isFromBrowser(request)) return false;
  const from = URL.parse(origin);
  return from?.protocol !== 'https:' || !isWithin(from.hostname, name);
}

/** The browser's own page sends no cookies: its requests are authenticated by the sign-in token. */
const isFromBrowser = ({ headers }: IncomingMessage): boolean => !!headers.origin?.startsWith('isolated-app://');

/** Reads a request's body. Null if it was refused; the response has then been sent. */
async function readBody({ request, response }: Exchange): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > MAX_BODY) {
      response.writeHead(413, { connection: 'close' }).end();
      return null;
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Applies the behavior that a test has set for this request. Returns true if the request is answered by it, or never will be. */
async function misbehave({ delay, status, body, headers, fault }: Behaviour, { response }: Exchange): Promise<boolean> {
  if (delay) await new Promise((resolve) => setTimeout(resolve, delay).unref());
  if (fault === 'hang') return true;
  if (fault === 'reset') response.destroy();
  else if (fault === 'rubbish') response.writeHead(200, { 'content-type': 'application/json' }).end('<not json>');
  else if (status !== undefined || body !== undefined)
    response.writeHead(status ?? 200, { 'content-type': 'application/json', ...headers }).end(body ?? '');
  else return false;
  return true;
}
