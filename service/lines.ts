/** Sockets for the smaller parts of the service, where devices and pages of one account talk in the frames of the device socket. */
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { type DeviceFrame, NOT_SIGNED_IN, type ServiceFrame } from '../src/shared/service-socket.ts';
import { cookie } from './pages.ts';
import type { Account, Store } from './store.ts';

const LONGEST_FRAME = 1024 * 1024;

export type Line = {
  readonly account: Account;
  readonly params: URLSearchParams;
  /** The site that the connection is for. */
  readonly site: string;
  /** The page's origin as reported by its browser; empty for a device. */
  readonly origin: string;
  say(frame: ServiceFrame): void;
  hear(listener: (frame: DeviceFrame) => void): void;
  gone(listener: () => void): void;
};

type Place = { store: Store; name: string; serves(path: string, site: string): boolean; join(line: Line): void };

export class Lines {
  readonly #place: Place;
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: LONGEST_FRAME });
  readonly #open = new Set<WebSocket>();

  constructor(place: Place) {
    this.#place = place;
  }

  /** Returns false if the connection is not meant for this endpoint. */
  upgrade(request: IncomingMessage, socket: Socket, head: Buffer): boolean {
    const { store, name, serves, join } = this.#place;
    const { origin = '', host = '' } = request.headers;
    const url = URL.parse(request.url ?? '', 'https://x');
    const site = host.replace(/:\d+$/, '');
    if (!url || !serves(url.pathname, site)) return false;
    const from = URL.parse(origin)?.hostname;
    // Another site's page would send the user's cookie along.
    if (origin && from !== name && !from?.endsWith(`.${name}`)) {
      socket.destroy();
      return true;
    }
    this.#server.handleUpgrade(request, socket, head, (line) => {
      line.on('error', () => line.terminate());
      const { searchParams: params } = url;
      const account = store.account(params.get('token') ?? cookie({ request }));
      if (!account) return line.close(NOT_SIGNED_IN, 'Sign in first.');
      this.#open.add(line);
      line.on('close', () => this.#open.delete(line));
      const say = (frame: ServiceFrame) => {
        if (line.readyState === line.OPEN) line.send(JSON.stringify(frame));
      };
      join({
        ...{ account, params, site, origin, say },
        hear: (listener) =>
          void line.on('message', (data) => {
            try {
              listener(JSON.parse(String(data)) as DeviceFrame);
            } catch {
              line.close(1003);
            }
          }),
        gone: (listener) => void line.on('close', listener),
      });
      say({ welcome: { user: { userId: account.userId }, storage: '' } });
    });
    return true;
  }

  close(): void {
    for (const line of this.#open) line.terminate();
  }
}
