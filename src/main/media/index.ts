/** What the pages play, and the preferred camera, microphone and speaker, for all identities. */
import { join } from 'node:path';
import type { Contents, Sender } from '../../platform/index.ts';
import {
  CHOSEN_DEVICES,
  CHOSEN_SPEAKER,
  type ChosenDevices,
  CONNECTED,
  FLOAT_FILM,
  FLOAT_PRESSED,
  USED_DEVICES,
} from '../../shared/page-questions.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import type { PageCaller } from '../calls/index.ts';
import { permissionState } from '../permissions/index.ts';
import { type Capability, fields, perShell, type Shell, type ShellWindowContext } from '../shell/index.ts';
import { inUse } from './in-use.ts';
import { installMediaKeyShortcuts } from './keys.ts';
import { mediaKeys, playbackOf } from './playback.ts';
import { logProtectedMedia } from './protected-media.ts';

/** More cameras and microphones than a page ever uses at once. */
const MOST_NAMES = 20;

/** Whether the page is recording or in a call. */
export const isLive = (shell: Shell, page: Contents): boolean => inUse.of(shell).isLive(page);
/** The same, without pages that never record: many connect to others to share the load of a video. */
export const isInCall = (shell: Shell, page: Contents): boolean => inUse.of(shell).isHeard(page);
export const plays = (context: ShellWindowContext, page: Contents): boolean =>
  page.audible || playbackOf.of(context).entry(page.id)?.state === 'playing';

export const media: Capability = {
  name: 'media',
  start(shell) {
    const { platform } = shell;
    void logProtectedMedia(() => platform.components());
    platform.channels.handle(CHOSEN_SPEAKER, 'guest', ({ frame, document }) => {
      const tell = (speaker: string) => {
        // Only our own script in the page learns the speaker's name.
        if (speaker && !document.gone.aborted) names ??= platform.sessions.letNameSpeakers(frame.origin);
        return speaker;
      };
      let names: (() => void) | null = null;
      const { players } = followers.of(shell);
      const hear = (speaker: string) => void document.tell(CHOSEN_SPEAKER, tell(speaker));
      players.add(hear);
      document.gone.addEventListener('abort', () => {
        players.delete(hear);
        names?.();
      });
      return tell(speakerOf(loadMediaPrefs(shell.userData)));
    });
    platform.channels.handle(
      CHOSEN_DEVICES,
      { pages: 'all' },
      ({ contents, frame, document }): ChosenDevices | null => {
        const context = contents.window && shell.contextOf(contents.window);
        const mayUse = context && permissionState(context, 'media', frame.url) === 'allow';
        if (!mayUse || isTrustedOrigin(frame.origin, shell.settings)) return null; // the user's own apps ask on their own
        const { recorders } = followers.of(shell);
        if (!recorders.has(document.gone)) {
          recorders.set(document.gone, (devices) => void document.tell(CHOSEN_DEVICES, devices));
          document.gone.addEventListener('abort', () => recorders.delete(document.gone));
        }
        return loadMediaPrefs(shell.userData);
      },
    );
    platform.channels.listen(USED_DEVICES, { pages: 'all' }, ({ contents, frame }, uses) => {
      const { video, audio, names } = fields(uses);
      inUse.of(shell).set(contents, { names: Array.isArray(names) ? names.slice(0, MOST_NAMES).map(String) : [] });
      if (!isTrustedOrigin(frame.origin, shell.settings))
        inUse.of(shell).set(contents, { video: video === true, audio: audio === true, speaker: false });
    });
    platform.channels.listen(CONNECTED, { pages: 'all' }, ({ contents }, connected) =>
      inUse.of(shell).set(contents, { connected: connected === true }),
    );
    const float = ({ contents }: Sender, offer: unknown) => {
      const context = contents.window && shell.contextOf(contents.window);
      return context ? playbackOf.of(context).float(contents, offer) : null;
    };
    platform.channels.handle(FLOAT_FILM, { pages: 'all', pressed: true }, (sender, offer) =>
      offer ? float(sender, offer) : null,
    );
    platform.channels.handle(FLOAT_PRESSED, 'guest', float);
    return installMediaKeyShortcuts(platform.shortcuts, mediaKeys.of(shell));
  },
  commands: {
    'media-list': ({ shell }) => ({ ...inUse.of(shell).told(), prefs: loadMediaPrefs(shell.userData) }),
    'media-set-pref': ({ shell }, change) => {
      const prefs = setMediaPrefs(shell.userData, change);
      tellChoice(shell, prefs, Object.keys(change));
      return prefs;
    },
    'media-control-list': (context) => playbackOf.of(context).list(),
    'media-control': (context, { webContentsId, action }) => {
      const playback = playbackOf.of(context);
      return playback.control(playback.entry(webContentsId), action);
    },
    'show-call': (context, { url }) => {
      inUse.of(context.shell).show(context, String(url));
      return null;
    },
    'picture-in-picture': (context, { webContentsId }) => playbackOf.of(context).pictureInPicture(webContentsId),
  },
  calls: {
    'media.getPreferred': (caller, _, shell) => {
      if (caller.kind === 'page') {
        const { apps } = followers.of(shell);
        const key = `${caller.page.id} ${caller.origin}`;
        apps.set(key, caller);
        caller.gone.addEventListener('abort', () => apps.get(key) === caller && apps.delete(key));
      }
      return loadMediaPrefs(shell.userData);
    },
    'media.devices': (_caller, { devices }, shell) => inUse.of(shell).setDevices(devices),
    'media.inuse': ({ page }, { video, audio, speaker }, shell) => inUse.of(shell).set(page, { video, audio, speaker }),
    'media.idle': ({ page }, _, shell) => inUse.of(shell).set(page, { video: false, audio: false, speaker: false }),
  },
  firstLoad: (context) => inUse.of(context.shell).tellElsewhere(context),
  guestAttached: (context, guest) => playbackOf.of(context).follow(guest),
  focusChanged(context, focused) {
    if (!focused) return;
    mediaKeys.of(context.shell).focus(context.shellContentsId);
    playbackOf.of(context).seen();
  },
};

/** Documents that play media or may record it. Each is notified at once when another device is chosen. */
const followers = perShell(() => ({
  players: new Set<(speaker: string) => void>(),
  recorders: new Map<AbortSignal, (devices: ChosenDevices) => void>(),
  /** The user's own apps, by page and site. */
  apps: new Map<string, Pick<PageCaller, 'tell'>>(),
}));

function tellChoice(shell: Shell, prefs: Record<string, unknown>, kinds: string[]): void {
  const { players, recorders, apps } = followers.of(shell);
  if (kinds.includes('audiooutput')) for (const hear of players) hear(speakerOf(prefs));
  for (const hear of recorders.values()) hear(prefs);
  for (const kind of kinds)
    for (const app of apps.values()) app.tell('media.usedevice', { kind, deviceId: prefs[kind] ?? '' });
}

/** The chosen speaker. "muted" is not a speaker: the page itself is muted then. */
const speakerOf = ({ audiooutput }: Record<string, unknown>): string =>
  typeof audiooutput === 'string' && audiooutput !== '__mute__' ? audiooutput : '';

const file = (userData: string): string => join(userData, 'media-prefs.json');
const loadMediaPrefs = (userData: string): Record<string, unknown> => readJson(file(userData), fields) ?? {};

function setMediaPrefs(userData: string, change: Record<string, unknown>): Record<string, unknown> {
  const prefs = Object.fromEntries(
    Object.entries({ ...loadMediaPrefs(userData), ...change }).filter(([, deviceId]) => deviceId),
  );
  writeJsonAtomic(file(userData), prefs);
  return prefs;
}
