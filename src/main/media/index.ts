/** The preferred camera, microphone and speaker, for all identities. */
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { type Capability, fields } from '../shell/index.ts';

export const media: Capability = {
  name: 'media',
  commands: {
    'media-list': ({ shell }) => ({ devices: [], inUse: {}, prefs: loadMediaPrefs(shell.userData) }),
    'media-set-pref': ({ shell }, change) => setMediaPrefs(shell.userData, change),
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
