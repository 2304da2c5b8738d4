/** Registers this device with the service, or with an app's own site, so that the user's other devices find it there. */
import { http } from '../base/http.ts';
import { ServiceSocket } from '../base/service-socket.ts';
import { log } from '../base/ulog.ts';
import type { HubHandlers } from './connection.ts';
import type { IceServer } from './peer-host.ts';
import { errorMessage } from './protocol.ts';
import { HostSignalingHub } from './signaling-hub.ts';

export type ProxyHostOptions = {
  appUrl: string;
  token: string;
  deviceId: string;
  deviceLabel: string;
  siteOf(clientOrigin: string): string;
  handlersFor(site: string): HubHandlers;
  msk: Uint8Array;
  iceServers: IceServer[];
  changed?(): void;
  signal?: AbortSignal;
};
export type ProxyHostHandle = { readonly origins: string[]; stop(): void };

const PROBE_MS = 5000;
const TURN_MS = 10_000;
const STUN_PORT = 3478;

/** Resolves once registered, and stays registered from then on. Rejects if stopped before. */
export async function startProxyHost(options: ProxyHostOptions): Promise<ProxyHostHandle> {
  const { appUrl, token, deviceId, deviceLabel, signal, ...serving } = options;
  const socket = new ServiceSocket({
    url: appUrl,
    getUrlParams: (current) => ({ token: current, deviceId, deviceLabel, isHost: 'true' }),
  });
  const giveUp = () => socket.close();
  signal?.addEventListener('abort', giveUp, { once: true });
  try {
    signal?.throwIfAborted();
    await socket.connect(token);
  } finally {
    signal?.removeEventListener('abort', giveUp);
  }
  socket.send('presence:query', {}, PROBE_MS).then(
    (answer) => log(`[hostHub] self presence after connect (deviceId=${deviceId}):`, JSON.stringify(answer)),
    (error) => log('[hostHub] self presence:query failed:', errorMessage(error)),
  );
  const hub = new HostSignalingHub({ socket, ...serving });
  return {
    get origins() {
      return hub.origins;
    },
    stop() {
      hub.close();
      socket.disconnect();
    },
  };
}

/** Null for anything but a web address. */
export function wsUrlFor(origin: string): string | null {
  const url = URL.parse(origin);
  return url?.host ? `${url.protocol === 'http:' ? 'ws' : 'wss'}://${url.host}/rpc` : null;
}

/** The servers that tell devices their public address, and those that relay data when there is no direct connection. */
export async function iceServersFor(origin: string, token: string, stunHost: string): Promise<IceServer[]> {
  const stun = stunHost ? [{ urls: `stun:${stunHost}:${STUN_PORT}` }] : [];
  try {
    const { ok, json } = await http(`${origin}/api/turn-credentials`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: '{}',
      token,
      timeoutMs: TURN_MS,
    });
    const { iceServers = [] } = ok ? (json() as { iceServers?: IceServer | IceServer[] }) : {};
    return [...stun, ...[iceServers].flat()];
  } catch {
    return stun;
  }
}
