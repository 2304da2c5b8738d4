/** Cameras, microphones and speakers, and what plays in the tabs. */
import { everyWindow, request, state } from './declared.ts';

/** A page's report about its players. Players that have ended or are empty do not count. */
export type MediaSnapshot = {
  metadata: { title: string; artist: string; album: string; artwork: string | null } | null;
  playerCount: number;
  /** Shows a camera, a screen, or the other side of a call. */
  isCall: boolean;
  activePlayerIndex: number;
  currentTime: number | null;
  duration: number | null;
};
/** A page that is playing or paused. */
export type MediaEntry = MediaSnapshot & {
  webContentsId: number;
  state: 'playing' | 'paused';
  audible: boolean;
  updatedAt: number;
};

export const MEDIA_ACTIONS = [
  'toggle',
  'close',
  'previous-player',
  'next-player',
  'seek-backward',
  'seek-forward',
] as const;
export type MediaAction = (typeof MEDIA_ACTIONS)[number];
export type MediaControlResult =
  | { ok: true; state: 'playing' | 'paused' | 'closed' }
  | { ok: false; reason: 'no-media' | 'protected-or-unsupported' | 'failed' };
export type PictureInPictureResult =
  { ok: true; action: 'entered' | 'exited' } | { ok: false; reason: 'unsupported' | 'no-video' | 'failed' };

export const mediaBridge = {
  commands: {
    /** `names` are those of the cameras and microphones in use: a page may keep using one other than the preferred. */
    'media-list': request<
      () => { devices: unknown[]; inUse: Record<string, unknown>; names: string[]; prefs: Record<string, unknown> }
    >({ from: everyWindow }),
    /** Takes the id of the preferred device of each kind, "" for none, and returns all preferences. */
    'media-set-pref': request<(devices: Record<string, string>) => Record<string, unknown>>({ from: everyWindow }),
    'media-control': request<
      (page: ({ webContentsId: number } | { tabId: string }) & { action: MediaAction }) => MediaControlResult
    >({ from: everyWindow }),
    /** The pages of this window, most recently updated first. */
    'media-control-list': request<() => MediaEntry[]>({ from: everyWindow }),
    /** Goes to a call in another window. */
    'show-call': request<(call: { url: string }) => null>({ from: everyWindow }),
    'picture-in-picture': request<(page: { webContentsId?: number }) => PictureInPictureResult>({ from: everyWindow }),
  },
  events: {
    'vantle:media-playback': state<[playing: MediaEntry[]]>('list'),
    /** The pages of this window that are in a call. */
    'vantle:calls': state<[webContentsIds: number[]]>('list'),
    /** The addresses of calls in other windows of the same identity. */
    'vantle:calls-elsewhere': state<[urls: string[]]>('list'),
  },
};
