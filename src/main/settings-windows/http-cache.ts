import { getSystemErrorMessage } from 'node:util';
import type { Platform } from '../../platform/index.ts';
import type { HttpCache } from '../../windows/http-cache/contract.ts';
import { httpCacheSettingsFile, readMaxHttpCacheMb, writeMaxHttpCacheMb } from '../base/http-cache.ts';

type Place = { platform: Pick<Platform, 'openWindow'>; userData: string };

export async function showHttpCacheSettings({ platform, userData }: Place): Promise<void> {
  const file = httpCacheSettingsFile(userData);
  const window = await platform.openWindow<HttpCache>('http-cache', {
    title: 'HTTP cache size',
    width: 520,
    height: 296,
    given: { megabytes: readMaxHttpCacheMb(file) },
  });
  window.on('save', (typed) =>
    writeMaxHttpCacheMb(file, typed).then(
      (megabytes) => window.say('saved', megabytes),
      (error) => window.say('failed', reason(error)),
    ),
  );
}

/** Why the file could not be written, without the names of our temporary files. */
function reason(error: NodeJS.ErrnoException): string {
  return error.errno === undefined ? error.message : getSystemErrorMessage(error.errno);
}
