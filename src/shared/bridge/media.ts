/** Cameras, microphones and speakers, and what plays in the tabs. */
import { everyWindow, unanswered, request, state } from './declared.ts';

export type MediaEntry = { webContentsId: number; state: 'playing' | 'paused' };

export const mediaBridge = {
  commands: {
    'media-list': request<() => { devices: unknown[]; inUse: Record<string, unknown>; prefs: Record<string, unknown> }>(
      { from: everyWindow },
    ),
    /** Takes the id of the preferred device of each kind, "" for none, and answers with all preferences. */
    'media-set-pref': request<(devices: Record<string, string>) => Record<string, unknown>>({ from: everyWindow }),
    'media-control': request<(page: ({ webContentsId: number } | { tabId: string }) & { action: 'toggle' }) => null>({
      from: everyWindow,
      absent: null,
    }),
    'media-control-list': unanswered(everyWindow),
  },
  events: { 'vantle:media-playback': state<[playing: MediaEntry[]]>('list') },
};
