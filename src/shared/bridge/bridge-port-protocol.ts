/** The words that the chrome page, the shell window's bridge script and the main process use with each other. */
import {
  type AnswerOf,
  type ArgumentsOf,
  type DeclaredEvent,
  everyWindow,
  type ReplayMode,
  request,
} from './declared.ts';
import { joined } from './rooms.ts';
import type { VantleCommand } from './vantle-commands.ts';

/** The main process is ready for the document that has loaded. */
export const BRIDGE_HANDSHAKE_CHANNEL = 'vantle:bridge-handshake';
export const BRIDGE_PORT_MESSAGE = 'quib-vantle:bridge-port';
export const BRIDGE_REQUEST_TIMEOUT_MS = 5 * 60_000;
export const BRIDGE_EVENT_BUFFER_LIMIT = 200;
export const DESKTOP_CHROME_DOCUMENT = 'chrome.html';
export const HOSTED_SIDEBAR_PATH = '/sidebar';

/** The requests available to the chrome page. */
export const BRIDGE_ROUTES = {
  /** Also takes the command's own argument; the command has its own rules. */
  'vantle:invoke': request<(command: VantleCommand) => unknown>({ from: everyWindow }),
  ...joined('routes'),
};

/** The channels on which the main process sends to the chrome page. */
export const BRIDGE_EVENTS = joined('events');

export const BRIDGE_EVENT_CHANNELS = Object.keys(BRIDGE_EVENTS) as BridgeEventChannel[];

export type BridgeRoute = keyof typeof BRIDGE_ROUTES;
export type RouteArguments<Route extends BridgeRoute> = ArgumentsOf<(typeof BRIDGE_ROUTES)[Route]>;
export type RouteAnswer<Route extends BridgeRoute> = AnswerOf<(typeof BRIDGE_ROUTES)[Route]>;
export type BridgeEventChannel = keyof typeof BRIDGE_EVENTS;
export type EventPayload<Channel extends BridgeEventChannel> =
  (typeof BRIDGE_EVENTS)[Channel] extends DeclaredEvent<infer Payload> ? Payload : never;

export type BridgeRequest = { id: string; route: BridgeRoute; command?: string; args?: unknown };
/** `code` identifies the error, since messages may change. */
export type BridgeReply =
  { id: string; ok: true; value: unknown } | { id: string; ok: false; error: string; code?: string | undefined };
export type BridgeEvent = { channel: BridgeEventChannel; payload?: unknown; rest?: unknown[] };

export function isBridgeRoute(text: string): text is BridgeRoute {
  return Object.hasOwn(BRIDGE_ROUTES, text);
}

export function isBridgeEventChannel(text: string): text is BridgeEventChannel {
  return Object.hasOwn(BRIDGE_EVENTS, text);
}

export function replayModeFor(channel: string): ReplayMode {
  return isBridgeEventChannel(channel) ? BRIDGE_EVENTS[channel].replay : 'event';
}

export function isBridgeReply(data: unknown): data is BridgeReply {
  return isRecord(data) && typeof data.id === 'string' && typeof data.ok === 'boolean';
}

export function isBridgeEvent(data: unknown): data is BridgeEvent {
  return isRecord(data) && typeof data.channel === 'string' && isBridgeEventChannel(data.channel);
}

/** Whether the first value has the declared shape. Its details are checked by the compiler where it is sent. */
export function hasDeclaredShape({ channel, payload }: BridgeEvent): boolean {
  switch (BRIDGE_EVENTS[channel].shape) {
    case 'record':
      return isRecord(payload);
    case 'list':
      return Array.isArray(payload);
    case 'text':
      return typeof payload === 'string';
    case 'nothing':
      return payload === undefined;
    case 'number':
    case 'boolean':
      return typeof payload === BRIDGE_EVENTS[channel].shape;
  }
}

/**
 * Whether the document at this address may hold the port. `own` is the exact origin of our installed chrome page; also allowed are a chrome
 * document read from disk and, if configured, the hosted sidebar.
 */
export function isTrustedBridgeDocument(
  address: string,
  { own = '', hosted = '' }: { own?: string; hosted?: string } = {},
): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (url.protocol === 'file:') return url.pathname.endsWith(`/${DESKTOP_CHROME_DOCUMENT}`);
  // Some engines report the origin of an isolated app as "null", so protocol and host are compared.
  const origin = `${url.protocol}//${url.host}`;
  if (own && origin === own.replace(/\/$/, '')) return url.pathname === `/${DESKTOP_CHROME_DOCUMENT}`;
  if (!hosted || origin !== hosted) return false;
  return url.pathname === HOSTED_SIDEBAR_PATH || url.pathname.startsWith(`${HOSTED_SIDEBAR_PATH}/`);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
