/**
 * Where documents reach us with messages that are too large for the engine's own connection. It listens before the engine starts,
 * because the engine has to be told the port. Otherwise, it would keep pages from the internet away from this computer.
 */
import type { Server } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';

export type Invitation = {
  /** The URL of the socket. Valid for one socket of one document of that origin. */
  address: string;
  write(text: string): void;
  end(): void;
};
export type Guest = { heard(text: string): void; left(): void };
export type LaneServer = {
  port: number;
  invite(origin: string, guest: Guest): Promise<Invitation>;
  close(): void;
};

/** The engine's switch that lets pages connect to our port; the port number follows. */
export const LANE_RULE = '--ip-address-space-overrides=127.0.0.1:';

/** Uses another port if the wanted one is taken. */
export async function startLaneServer(wanted = 0): Promise<LaneServer> {
  const invited = new Map<string, { origin: string; come(socket: Socket): void }>();
  let web: Promise<Server> | undefined;
  const server = createServer((socket) => {
    socket.on('error', () => {});
    if (invited.size === 0) return void socket.destroy(); // as if nothing were listening
    void web?.then((http) => http.emit('connection', socket));
  });
  const open = (port: number) =>
    new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  await open(wanted).catch(() => open(0));
  server.unref();
  const { port } = server.address() as AddressInfo;

  /** Loads the WebSocket code only for the first connection, long after startup. */
  const serve = async (): Promise<Server> => {
    const { WebSocketServer } = await import('ws');
    const sockets = new WebSocketServer({
      noServer: true,
      perMessageDeflate: false,
      skipUTF8Validation: true, // the engine only sends valid text
      maxPayload: 0,
    });
    const http = process.getBuiltinModule('node:http').createServer((request) => request.socket.destroy());
    return http.on('upgrade', (request, socket, head) => {
      const word = request.url?.slice(1) ?? '';
      const guest = invited.get(word);
      invited.delete(word);
      if (!guest || request.headers.origin !== guest.origin) return void socket.destroy();
      sockets.handleUpgrade(request, socket, head, guest.come);
    });
  };

  return {
    port,
    async invite(origin, { heard, left }) {
      await (web ??= serve());
      const word = process.getBuiltinModule('node:crypto').randomBytes(24).toString('base64url');
      let socket: Socket | null = null;
      invited.set(word, {
        origin,
        come(come) {
          socket = come;
          come.on('message', (text) => heard(text.toString()));
          come.on('error', () => {}); // "close" follows
          come.on('close', left);
        },
      });
      return {
        address: `ws://127.0.0.1:${port}/${word}`,
        write: (text) => socket?.send(text),
        end() {
          invited.delete(word);
          socket?.terminate();
        },
      };
    },
    close: () => {
      server.close();
    },
  };
}

type Socket = import('ws').WebSocket;
