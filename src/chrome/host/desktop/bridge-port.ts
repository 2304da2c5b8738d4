/** The bridge script's side of the chrome page's port: relays requests to the main process, and its events to the page. */
import {
  BRIDGE_EVENT_CHANNELS,
  type BridgeEvent,
  type BridgeReply,
  type BridgeRequest,
  isBridgeRoute,
} from '../../../shared/bridge/bridge-port-protocol.ts';
import { isVantleCommand } from '../../../shared/bridge/vantle-commands.ts';

/**
 * What the port needs from its surroundings. `on` must hand back a function that removes the
 * listener, because closing the bridge relies on it to unsubscribe from every channel.
 */
export type BridgePortHost = {
  invoke(route: string, command: string | undefined, args: unknown): Promise<unknown>;
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  warn?(message: string): void;
};

export function serveBridgePort(port: MessagePort, host: BridgePortHost): () => void {
  let live = true;
  const post = (message: BridgeReply | BridgeEvent) => {
    // An `invoke` still running when the bridge closes ends up here later, and its answer is
    // dropped.
    if (!live) return;
    try {
      port.postMessage(message);
    } catch {}
  };

  // Arguments after the first travel in `rest`, which is left out when there are none: `(true,
  // 24)` becomes payload `true` with rest `[24]`.
  const stops = BRIDGE_EVENT_CHANNELS.map((channel) =>
    host.on(channel, (payload, ...rest) => post(rest.length > 0 ? { channel, payload, rest } : { channel, payload })),
  );

  const serve = async ({ id, route, command, args }: BridgeRequest) => {
    try {
      // A result of `undefined` is sent as null, so a successful reply always carries a value.
      post({ id, ok: true, value: (await host.invoke(route, command, args)) ?? null });
    } catch (error) {
      const { message, code } = error as Error & { code?: string };
      post({ id, ok: false, error: message || String(error), ...(code && { code }) });
    }
  };

  port.onmessage = ({ data }) => {
    const reason = refuseRequest(data);
    if (reason === null) {
      serve(data);
      return;
    }
    host.warn?.(`refused bridge request: ${reason}`);
    // Without a non-empty string id there is nothing to address a reply to, so such a message is
    // only logged.
    if (typeof data?.id === 'string' && data.id) post({ id: data.id, ok: false, error: `refused: ${reason}` });
  };
  port.start();

  return () => {
    if (!live) return;
    // Set before the listeners are removed, so that nothing is posted during the teardown and a
    // second call returns at once.
    live = false;
    for (const stop of stops) {
      try {
        stop();
      } catch {}
    }
    port.onmessage = null;
    port.close();
  };
}

/** Why a message from the page is refused, or null if it is accepted. */
export function refuseRequest(data: unknown): string | null {
  if (typeof data !== 'object' || data === null || Array.isArray(data)) return 'malformed request';
  const { id, route, command } = data as Partial<Record<'id' | 'route' | 'command', unknown>>;
  if (typeof id !== 'string' || !id) return 'malformed request id';
  if (typeof route !== 'string' || !isBridgeRoute(route)) return `unknown route ${String(route)}`;
  if (route !== 'vantle:invoke') return null;
  // Only `vantle:invoke` carries a command to check; the other known routes were accepted above
  // whatever their `command` holds.
  return typeof command === 'string' && isVantleCommand(command) ? null : `unknown command ${String(command)}`;
}
