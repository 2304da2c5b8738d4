import type { Window } from '../../platform/index.ts';
import type { BridgeEventChannel, EventPayload } from '../../shared/bridge/bridge-port-protocol.ts';

/** Sends immediately, to whatever chrome page the window has. `context.send` waits until the page is ready. */
export function tell<Channel extends BridgeEventChannel>(
  window: Window,
  channel: Channel,
  ...payload: EventPayload<Channel>
): Promise<boolean> {
  return window.destroyed ? Promise.resolve(false) : window.contents.send(channel, ...payload);
}
