/** What a page of one of the user's apps on another device can do here: whatever its site can do on this device, and nothing more. */
import { isTrustedOrigin } from '../../shared/settings.ts';
import { log } from '../base/ulog.ts';
import { type DeviceCaller, Refusal } from '../calls/index.ts';
import type { Shell } from '../shell/index.ts';
import { getTasks } from '../tasks/index.ts';
import type { HubContext, HubHandlers } from './connection.ts';
import { LONGEST_MESSAGE } from './peer-host.ts';
import { errorMessage } from './protocol.ts';

/**
 * Events about something that a call started, such as a program, by the call's name. Another device learns its id too late to subscribe, so
 * these events are sent without a request.
 */
const NEWS: Readonly<Record<string, readonly string[]>> = {
  'process.spawn': ['process.stdout', 'process.stderr', 'process.error', 'process.exit'],
  'net.connect': ['net.connect', 'net.data', 'net.error', 'net.close'],
  'net.listen': ['net.connection'],
};
/** Fields whose text continues from one event to the next, so that it can be sent in smaller pieces. */
const STREAMED = ['chunk', 'data'] as const;
/** In JSON, a character can take six bytes. */
const PIECE_CHARACTERS = 40_000;

export function buildClientHandlers(shell: Shell, clientOrigin: string): HubHandlers {
  const callerFor = ({ connId, emit, gone }: HubContext): DeviceCaller => {
    if (!isTrustedOrigin(clientOrigin, shell.settings))
      throw new Refusal('context', 'NativeUnavailable: this site may not use the user’s devices');
    return {
      kind: 'device',
      identity: shell.identities.default,
      origin: clientOrigin,
      gone,
      device: connId,
      longestAnswer: LONGEST_MESSAGE,
      tell: (event, data) => void emit(event, data),
    };
  };

  return {
    async invoke(channel, payload, context) {
      if (channel === 'task.listen') throw new Error('task.listen is a subscription — use sub, not req');
      const caller = callerFor(context);
      try {
        const result = await shell.calls.call(caller, channel, payload);
        const { id } = (result ?? {}) as { id?: unknown };
        // Send events after the response, since the other device does not know the id before.
        if (NEWS[channel] && typeof id === 'string') setImmediate(() => tellOf(channel, id, caller, context));
        return result;
      } catch (error) {
        log(`[hostHub] proxied ${channel} failed (origin="${clientOrigin}"):`, errorMessage(error));
        throw error;
      }
    },
    async subscribe(channel, payload, context) {
      if (channel !== 'task.listen') throw new Error(`channel is not subscribable: ${channel}`);
      const { origin } = callerFor(context);
      return getTasks(shell).listen(requireTaskId(payload), context.emit, origin);
    },
  };

  function tellOf(channel: string, id: string, caller: DeviceCaller, context: HubContext): void {
    for (const topic of NEWS[channel]!) {
      const event = `${topic}:${id}`;
      try {
        shell.calls.follow(caller, event, async (news) => {
          // Send all pieces at once, since the next event may come while these are in flight.
          await Promise.all(piecesOf(news).map((piece) => context.emit(event, piece)));
          const { socketId } = (news ?? {}) as { socketId?: unknown };
          if (typeof socketId === 'string') tellOf('net.connect', socketId, caller, context);
        });
      } catch (error) {
        log(`[hostHub] could not send ${event}:`, errorMessage(error));
      }
    }
  }
}

export function requireTaskId(payload: unknown): string {
  const { id, taskId } = (payload ?? {}) as { id?: unknown; taskId?: unknown };
  const named = id ?? taskId;
  if (typeof named !== 'string' || !named) throw new Error('task.listen requires a string task id');
  return named;
}

function piecesOf(news: unknown): unknown[] {
  const fields = (news ?? {}) as Record<string, unknown>;
  const name = STREAMED.find((one) => typeof fields[one] === 'string');
  const text = name ? (fields[name] as string) : '';
  if (text.length <= PIECE_CHARACTERS) return [news];
  return Array.from({ length: Math.ceil(text.length / PIECE_CHARACTERS) }, (_, index) => ({
    ...fields,
    [name!]: text.slice(index * PIECE_CHARACTERS, (index + 1) * PIECE_CHARACTERS),
  }));
}
