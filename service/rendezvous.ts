/**
 * Where a user's devices find each other. It passes on what they say until they have a line of their own, and only between those of
 * the same account. A device is found at the site where it is registered: the service's own, or an app's.
 */
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { type DeviceFrame, NOT_SIGNED_IN, type ServiceFrame } from '../src/shared/service-socket.ts';
import { cookie } from './pages.ts';
import type { Store } from './store.ts';

const PATH = '/rpc';
const LONGEST_FRAME = 1024 * 1024;

type Party = {
  line: WebSocket;
  userId: string;
  /** Where they meet. */
  site: string;
  /** A host's is its device's, a client's its own. */
  id: string;
  label: string;
  isHost: boolean;
  /** The page's own, as its browser says. */
  origin: string;
};

export class Rendezvous {
  readonly #store: Store;
  readonly #name: string;
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: LONGEST_FRAME });
  readonly #parties = new Set<Party>();
  #clients = 0;

  constructor(store: Store, name: string) {
    this.#store = store;
    this.#name = name;
  }

  /** False when it is no matter of this socket. */
  upgrade(request: IncomingMessage, socket: Socket, head: Buffer): boolean {
    const url = URL.parse(request.url ?? '', 'https://x');
    if (url?.pathname !== PATH) return false;
    const { origin = '', host = '' } = request.headers;
    const from = URL.parse(origin)?.hostname;
    // Another site's page would come with the user's cookie.
    if (origin && from !== this.#name && !from?.endsWith(`.${this.#name}`)) {
      socket.destroy();
      return true;
    }
    this.#server.handleUpgrade(request, socket, head, (line) => {
      line.on('error', () => line.terminate());
      const { searchParams } = url;
      const account = this.#store.account(searchParams.get('token') ?? cookie({ request }));
      if (!account) return line.close(NOT_SIGNED_IN, 'Sign in first.');
      const isHost = searchParams.get('isHost') === 'true';
      this.#serve({
        ...{ line, isHost, origin, userId: account.userId, site: host.replace(/:\d+$/, '') },
        id: isHost ? (searchParams.get('deviceId') ?? '') : `client-${++this.#clients}`,
        label: searchParams.get('deviceLabel') ?? '',
      });
    });
    return true;
  }

  close(): void {
    for (const { line } of this.#parties) line.terminate();
  }

  #serve(party: Party): void {
    const { line, userId } = party;
    this.#parties.add(party);
    line.on('close', () => this.#parties.delete(party));
    line.on('message', (data) => {
      let frame: DeviceFrame;
      try {
        frame = JSON.parse(String(data));
      } catch {
        return line.close(1003);
      }
      if ('ask' in frame) {
        const hosts = this.#others(party).map(({ id, label }) => ({ deviceId: id, deviceLabel: label }));
        const isKnown = frame.name === 'presence:query';
        say(party, {
          answer: frame.ask,
          ...(isKnown ? { result: { hosts } } : { error: 'There is no such request.' }),
        });
      } else if ('emit' in frame && /^rtc:\w+$/.test(frame.emit)) {
        const { to, ...rest } = (frame.data ?? {}) as { to?: unknown };
        const other = [...this.#parties].find(
          (one) => one.id === to && one.userId === userId && one.site === party.site && one.isHost !== party.isHost,
        );
        const { id: from, origin, isHost } = party;
        if (other) say(other, { emit: frame.emit, data: { ...rest, from, ...(!isHost && { origin }) } });
      }
    });
    say(party, { welcome: { user: { userId }, storage: '' } });
  }

  #others({ userId, site }: Party): Party[] {
    return [...this.#parties].filter((one) => one.isHost && one.userId === userId && one.site === site);
  }
}

const say = ({ line }: Party, frame: ServiceFrame): void => {
  if (line.readyState === line.OPEN) line.send(JSON.stringify(frame));
};
