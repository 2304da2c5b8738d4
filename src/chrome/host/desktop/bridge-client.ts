/** The page's end of the port: `vantle`, through which every part of the chrome page asks the main process and hears from it. */
import {
  BRIDGE_EVENT_BUFFER_LIMIT,
  BRIDGE_EVENT_CHANNELS,
  BRIDGE_REQUEST_TIMEOUT_MS,
  type BridgeEvent,
  type BridgeEventChannel,
  type BridgeReply,
  type BridgeRoute,
  hasDeclaredShape,
  isBridgeEvent,
  isBridgeReply,
  replayModeFor,
  type RouteAnswer,
  type RouteArguments,
} from '../../../shared/bridge/bridge-port-protocol.ts';
import {
  type CommandAnswer,
  type CommandArguments,
  isVantleCommand,
  type VantleCommand,
} from '../../../shared/bridge/vantle-commands.ts';
import { type BridgeEvents, PASSWORD_ROUTES, type VantleBridge } from '../vantle.ts';

type Listener = (payload: any, rest: unknown[]) => void;
type Pending = {
  resolve(value: unknown): void;
  reject(error: Error): void;
  timer: ReturnType<typeof setTimeout>;
  label: string;
};

export function bridgeFromPort(port: MessagePort): VantleBridge {
  const requests = requestsOver(port);
  const { send } = requests;
  const events = eventHub();
  port.onmessage = ({ data }) => {
    if (isBridgeReply(data)) requests.settle(data);
    else if (!isBridgeEvent(data)) return;
    else if (hasDeclaredShape(data)) events.deliver(data);
    else console.warn(`[vantle-bridge] dropped "${data.channel}", which is not what it is declared to be`);
  };
  port.start();

  const hears = (channel: BridgeEventChannel) => (listener: (...payload: any[]) => void) =>
    events.on(channel, (payload, rest) => listener(payload, ...rest));
  const asks =
    <Route extends BridgeRoute>(route: Route) =>
    (...[request]: RouteArguments<Route>) =>
      send(route, undefined, request) as Promise<RouteAnswer<Route>>;

  return {
    invoke: <Command extends VantleCommand>(command: Command, ...[args]: CommandArguments<Command>) =>
      send('vantle:invoke', command, args) as Promise<CommandAnswer<Command> | null>,
    ...(Object.fromEntries(
      BRIDGE_EVENT_CHANNELS.map((channel) => [listenerFor(channel), hears(channel)]),
    ) as unknown as BridgeEvents),
    subscribe: hears('vantle:state'),
    onFullscreenChange: (listener) =>
      events.on('window-fullscreen-changed', (on, [safeTop]) =>
        listener(on === true, typeof safeTop === 'number' ? safeTop : 0),
      ),
    getUpdateStatus: asks('get-update-status'),
    installUpdate: asks('install-update'),
    remoteSuggestions: {
      request: asks('vantle:remote-suggestions:request'),
      cancel: (requestId) => asks('vantle:remote-suggestions:cancel')({ requestId }),
    },
    passwords: Object.fromEntries(
      Object.entries(PASSWORD_ROUTES).map(([method, route]) => [method, asks(route)]),
    ) as VantleBridge['passwords'],
    inspect: {
      setSource: asks('vantle:inspect:set-source'),
      invoke: (channel, payload) => asks('vantle:inspect:invoke')({ channel, payload }),
      subscribe(event, listener) {
        asks('vantle:inspect:watch')({ event }).catch(() => {});
        const stop = events.on('vantle:inspect:event', (payload) => {
          if (payload?.event === event) listener(payload.data);
        });
        return () => {
          stop();
          asks('vantle:inspect:unwatch')({ event }).catch(() => {});
        };
      },
    },
  };
}

/** "vantle:new-tab" becomes `onNewTab`. */
const listenerFor = (channel: string): string =>
  `on${channel.replace(/^vantle:/, '').replace(/(?:^|-)(.)/g, (_, letter: string) => letter.toUpperCase())}`;

function requestsOver(port: MessagePort) {
  const prefix = `b${Math.floor(Math.random() * 0xffffff).toString(36)}`;
  const pending = new Map<string, Pending>();
  let counter = 0;

  const take = (id: string) => {
    const request = pending.get(id);
    pending.delete(id);
    clearTimeout(request?.timer);
    return request;
  };

  return {
    send(route: BridgeRoute, command?: string, args?: unknown): Promise<unknown> {
      const label = command ? `vantle.invoke('${command}')` : route;
      if (route === 'vantle:invoke' && !isVantleCommand(command ?? ''))
        return Promise.reject(new Error(`unknown vantle command ${label}`));
      const id = `${prefix}-${++counter}`;
      return new Promise((resolve, reject) => {
        const timer = setTimeout(() => {
          take(id);
          reject(new Error(`${label} timed out after ${BRIDGE_REQUEST_TIMEOUT_MS}ms — the shell bridge did not reply`));
        }, BRIDGE_REQUEST_TIMEOUT_MS);
        pending.set(id, { resolve, reject, timer, label });
        try {
          port.postMessage(command ? { id, route, command, args } : { id, route, args });
        } catch (error) {
          take(id);
          reject(new Error(`${label} could not be sent: ${error instanceof Error ? error.message : error}`));
        }
      });
    },
    settle(reply: BridgeReply) {
      const request = take(reply.id);
      if (!request) return;
      if (reply.ok) request.resolve(reply.value);
      else request.reject(Object.assign(new Error(reply.error || `${request.label} failed`), { code: reply.code }));
    },
  };
}

/**
 * Holds events for components that don't exist yet: the last one for channels that report a state, or all those waiting in a channel's
 * queue.
 */
function eventHub() {
  const listeners = new Map<string, Set<Listener>>();
  const lastValues = new Map<string, BridgeEvent>();
  const queues = new Map<string, BridgeEvent[]>();
  const call = (listener: Listener, { payload, rest }: BridgeEvent) => {
    try {
      listener(payload, Array.isArray(rest) ? rest : []);
    } catch (error) {
      // One failing listener must not keep the others from running.
      reportError(error);
    }
  };

  return {
    deliver(event: BridgeEvent) {
      const { channel } = event;
      const heard = listeners.get(channel);
      const isState = replayModeFor(channel) === 'state';
      if (isState) lastValues.set(channel, event);
      if (heard?.size) {
        for (const listener of [...heard]) call(listener, event);
      } else if (!isState) {
        queues.set(channel, [...(queues.get(channel) ?? []), event].slice(-BRIDGE_EVENT_BUFFER_LIMIT));
      }
    },
    on(channel: BridgeEventChannel, listener: Listener): () => void {
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard.add(listener));
      const last = lastValues.get(channel);
      if (last) call(listener, last);
      else if (heard.size === 1) {
        const waiting = queues.get(channel) ?? [];
        queues.delete(channel);
        for (const event of waiting) call(listener, event);
      }
      return () => heard.delete(listener);
    },
  };
}
