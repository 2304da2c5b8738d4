/** What the pages play, and the preferred camera, microphone and speaker, for all identities. */
import { join } from 'node:path';
import type { Contents } from '../../platform/index.ts';
import { CHOSEN_DEVICES, type ChosenDevices, CONNECTED, USED_DEVICES } from '../../shared/page-questions.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { permissionState } from '../permissions/index.ts';
import { type Capability, fields, type Shell, type ShellWindowContext } from '../shell/index.ts';
import { inUse } from './in-use.ts';
import { installMediaKeyShortcuts } from './keys.ts';
import { mediaKeys, playbackOf } from './playback.ts';
import { logProtectedMedia } from './protected-media.ts';

/** The page records something, or is in a call. */
export const isLive = (shell: Shell, page: Contents): boolean => inUse.of(shell).isLive(page);
export const plays = (context: ShellWindowContext, page: Contents): boolean =>
  page.audible || playbackOf.of(context).entry(page.id)?.state === 'playing';

export const media: Capability = {
  name: 'media',
  start(shell) {
    const { platform } = shell;
    void logProtectedMedia(() => platform.components());
    platform.channels.handle(CHOSEN_DEVICES, { pages: 'all' }, ({ contents, frame }): ChosenDevices | null => {
      const context = contents.window && shell.contextOf(contents.window);
      const mayUse = context && permissionState(context, 'media', frame.url) === 'allow';
      if (!mayUse || isTrustedOrigin(frame.origin, shell.settings)) return null; // the user's own apps ask by themselves
      return loadMediaPrefs(shell.userData);
    });
    platform.channels.listen(USED_DEVICES, { pages: 'all' }, ({ contents, frame }, uses) => {
      const { video, audio } = fields(uses);
      if (!isTrustedOrigin(frame.origin, shell.settings))
        inUse.of(shell).set(contents, { video: video === true, audio: audio === true, speaker: false });
    });
    platform.channels.listen(CONNECTED, { pages: 'all' }, ({ contents }, connected) =>
      inUse.of(shell).set(contents, { connected: connected === true }),
    );
    return installMediaKeyShortcuts(platform.shortcuts, mediaKeys.of(shell));
  },
  commands: {
    'media-list': ({ shell }) => ({ ...inUse.of(shell).told(), prefs: loadMediaPrefs(shell.userData) }),
    'media-set-pref': ({ shell }, change) => setMediaPrefs(shell.userData, change),
    'media-control-list': (context) => playbackOf.of(context).list(),
    'media-control': (context, { webContentsId, action }) => {
      const playback = playbackOf.of(context);
      return playback.control(playback.entry(webContentsId), action);
    },
    'picture-in-picture': (context, { webContentsId }) => playbackOf.of(context).pictureInPicture(webContentsId),
  },
  calls: {
    'media.getPreferred': (_caller, _, shell) => loadMediaPrefs(shell.userData),
    'media.devices': (_caller, { devices }, shell) => inUse.of(shell).setDevices(devices),
    'media.inuse': ({ page }, { video, audio, speaker }, shell) => inUse.of(shell).set(page, { video, audio, speaker }),
    'media.idle': ({ page }, _, shell) => inUse.of(shell).set(page, { video: false, audio: false, speaker: false }),
  },
  guestAttached: (context, guest) => playbackOf.of(context).follow(guest),
  focusChanged({ shell, shellContentsId }, focused) {
    if (focused) mediaKeys.of(shell).focus(shellContentsId);
  },
};

const file = (userData: string): string => join(userData, 'media-prefs.json');
const loadMediaPrefs = (userData: string): Record<string, unknown> => readJson(file(userData), fields) ?? {};

function setMediaPrefs(userData: string, change: Record<string, unknown>): Record<string, unknown> {
  const prefs = Object.fromEntries(
    Object.entries({ ...loadMediaPrefs(userData), ...change }).filter(([, deviceId]) => deviceId),
  );
  writeJsonAtomic(file(userData), prefs);
  return prefs;
}
