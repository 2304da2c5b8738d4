/** The words that the chrome page, the shell window's bridge script and the main process use with each other. */
import type { PasswordSuggestion, UpdateStatus } from '../records.ts';
import { type AnswerOf, type ArgumentsOf, declared } from './declared.ts';
import type { VantleCommand } from './vantle-commands.ts';

export const BRIDGE_HANDSHAKE_CHANNEL = 'vantle:bridge-handshake';
export const BRIDGE_PORT_MESSAGE = 'quib-vantle:bridge-port';
export const BRIDGE_REQUEST_TIMEOUT_MS = 5 * 60_000;
export const BRIDGE_EVENT_BUFFER_LIMIT = 200;
export const DESKTOP_CHROME_DOCUMENT = 'chrome.html';
export const HOSTED_SIDEBAR_PATH = '/sidebar';
export const PLATFORMS = ['desktop', 'ios', 'android'] as const;

type Suggestions = { ok: true; suggestions: string[] } | { ok: false; error: string; suggestions: [] };
/** Nobody answers it yet, so that asking fails. Whoever brings the capability declares it. */
const unanswered = declared<() => null>();

/** What the chrome page can ask for, with what each route takes and answers. */
export const BRIDGE_ROUTES = {
  /** Takes the command's own argument as well; "vantle-commands.ts" declares both. */
  'vantle:invoke': declared<(command: VantleCommand) => unknown>(),
  'get-update-status': declared<() => UpdateStatus | null>(),
  'install-update': declared<() => UpdateStatus | null>(),
  'vantle:remote-suggestions:request': declared<(search: { requestId: string; query: string }) => Suggestions>(),
  'vantle:remote-suggestions:cancel': declared<(search: { requestId: string }) => { ok: boolean }>(),
  'vantle:passwords:list': unanswered,
  'vantle:passwords:generation-policy': unanswered,
  'vantle:passwords:set-generation-policy': unanswered,
  'vantle:passwords:save': unanswered,
  'vantle:passwords:generate': unanswered,
  'vantle:passwords:delete': unanswered,
  'vantle:passwords:reveal': unanswered,
  'vantle:passwords:capture': unanswered,
  'vantle:passwords:generate-for-page': unanswered,
  'vantle:passwords:generate-from-suggestion': declared<(suggestion: PasswordSuggestion) => null>(),
  'vantle:passwords:autofill': unanswered,
  'vantle:passwords:export': unanswered,
  'vantle:passwords:import-preview': unanswered,
  'vantle:passwords:import-commit': unanswered,
  'vantle:passwords:import-undo': unanswered,
  'vantle:passwords:chromium-import-preview': unanswered,
  'vantle:passwords:chromium-import-commit': unanswered,
  'vantle:passwords:breach-check': unanswered,
  'vantle:passwords:breach-cancel': unanswered,
  /** Tabs that were told before go by their id alone. Who hears "unwatched" sends everything the next time. */
  'vantle:inspect:set-source':
    declared<
      (source: {
        tabs: (string | { tabId: string })[];
        apps: unknown[];
        revision: number;
      }) => { unwatched: boolean } | null
    >(),
  'vantle:inspect:invoke': declared<(request: { channel: string; payload: unknown }) => unknown>(),
  'vantle:inspect:watch': declared<(target: { event: string }) => null>(),
  'vantle:inspect:unwatch': declared<(target: { event: string }) => null>(),
};

/**
 * The channels on which the main process speaks to the chrome page. "event" messages are happenings or patches and wait
 * for their first listener; of a "state" channel only the newest message counts and every late listener gets it.
 */
export const REPLAY_BY_CHANNEL = {
  'vantle:state': 'event',
  'vantle:new-tab': 'event',
  'vantle:external-open': 'event',
  'vantle:open-app': 'event',
  'vantle:close-tab-by-wc': 'event',
  'vantle:manifest': 'event',
  'menu-action': 'event',
  'vantle:run-command': 'event',
  'vantle:typed': 'event',
  'vantle:threat-blocked': 'event',
  'vantle:recently-closed-windows': 'event',
  'vantle:guest-focus': 'event',
  'vantle:ask-to-leave': 'event',
  'vantle:context-menu': 'event',
  'vantle:pdf-response': 'event',
  'vantle:push': 'event',
  'vantle:permission-request': 'event',
  'vantle:display-media-request': 'event',
  'vantle:display-media-dismiss': 'event',
  'vantle:cert-request': 'event',
  'vantle:toast': 'event',
  'vantle:toast-patch': 'event',
  'vantle:toast-dismiss': 'event',
  'vantle:bookmark-import-undo': 'event',
  'vantle:inspect:event': 'event',
  'window-fullscreen-changed': 'state',
  'vantle:threat-policy': 'state',
  'vantle:downloads': 'state',
  'vantle:media-playback': 'state',
  'vantle:binaries-progress': 'state',
  'update-status': 'state',
} as const;

export const BRIDGE_EVENT_CHANNELS = Object.keys(REPLAY_BY_CHANNEL) as BridgeEventChannel[];

export type BridgeRoute = keyof typeof BRIDGE_ROUTES;
export type RouteArguments<Route extends BridgeRoute> = ArgumentsOf<(typeof BRIDGE_ROUTES)[Route]>;
export type RouteAnswer<Route extends BridgeRoute> = AnswerOf<(typeof BRIDGE_ROUTES)[Route]>;
export type BridgeEventChannel = keyof typeof REPLAY_BY_CHANNEL;
export type ReplayMode = 'event' | 'state';
export type HostPlatform = (typeof PLATFORMS)[number];
export type SafeArea = { top: number; right: number; bottom: number; left: number };
export type HostHandshake = { platform: HostPlatform; appVersion: string; safeArea: SafeArea; theme: 'light' | 'dark' };

export type BridgeRequest = { id: string; route: BridgeRoute; command?: string; args?: unknown };
export type BridgeReply = { id: string; ok: true; value: unknown } | { id: string; ok: false; error: string };
export type BridgeEvent = { channel: BridgeEventChannel; payload?: unknown; rest?: unknown[] };

export function isBridgeRoute(text: string): text is BridgeRoute {
  return Object.hasOwn(BRIDGE_ROUTES, text);
}

export function isBridgeEventChannel(text: string): text is BridgeEventChannel {
  return Object.hasOwn(REPLAY_BY_CHANNEL, text);
}

export function replayModeFor(channel: string): ReplayMode {
  return isBridgeEventChannel(channel) ? REPLAY_BY_CHANNEL[channel] : 'event';
}

export function isBridgeReply(data: unknown): data is BridgeReply {
  return isRecord(data) && typeof data.id === 'string' && typeof data.ok === 'boolean';
}

export function isBridgeEvent(data: unknown): data is BridgeEvent {
  return isRecord(data) && typeof data.channel === 'string' && isBridgeEventChannel(data.channel);
}

/**
 * Whether the document at this address may hold the port. `own` is the exact origin of our installed chrome page; the
 * other two places are a chrome document read from disk and the hosted sidebar, where one is configured.
 */
export function isTrustedBridgeDocument(
  address: string,
  { own = '', hosted = '' }: { own?: string; hosted?: string } = {},
): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (url.protocol === 'file:') return url.pathname.endsWith(`/${DESKTOP_CHROME_DOCUMENT}`);
  // The origin of an isolated app reads "null" in some engines, so protocol and host are compared.
  const origin = `${url.protocol}//${url.host}`;
  if (own && origin === own.replace(/\/$/, '')) return url.pathname === `/${DESKTOP_CHROME_DOCUMENT}`;
  if (!hosted || origin !== hosted) return false;
  return url.pathname === HOSTED_SIDEBAR_PATH || url.pathname.startsWith(`${HOSTED_SIDEBAR_PATH}/`);
}

export function parseHandshake(raw: unknown): HostHandshake | null {
  if (!isRecord(raw) || !PLATFORMS.includes(raw.platform as HostPlatform)) return null;
  const area = isRecord(raw.safeArea) ? raw.safeArea : {};
  const inset = (value: unknown) => (Number.isFinite(value) ? (value as number) : 0);
  return {
    platform: raw.platform as HostPlatform,
    appVersion: typeof raw.appVersion === 'string' ? raw.appVersion.slice(0, 40) : '',
    safeArea: { top: inset(area.top), right: inset(area.right), bottom: inset(area.bottom), left: inset(area.left) },
    theme: raw.theme === 'dark' ? 'dark' : 'light',
  };
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
