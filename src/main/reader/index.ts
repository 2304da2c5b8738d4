/** Reader mode: the article of a page and its pictures, for the frame to set in type. */
import { MOST_PICTURE_BYTES } from '../../shared/article.ts';
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import type { Trust } from '../../shared/settings.ts';
import { httpForPage } from '../base/page-named.ts';
import type { Capability } from '../shell/index.ts';

const TIMEOUT_MS = 15_000;

export const reader: Capability = {
  name: 'reader',
  commands: {
    'reader-extract': async ({ ownedGuest }, { webContentsId }) => {
      const guest = ownedGuest(webContentsId, 'reader-extract');
      if (!guest) return { ok: false, reason: 'no-page' };
      const failed = (error?: string) => ({ ok: false as const, reason: 'error', ...(error && { error }) });
      return guest.call('article', [], { world: OWN_WORLD, gesture: true }).then(
        (article) => article ?? failed(),
        (error: Error) => failed(error.message),
      );
    },
    'reader-picture': ({ ownedGuest, shell }, { webContentsId, url }) => {
      const guest = ownedGuest(webContentsId, 'reader-picture');
      return guest && typeof url === 'string' && /^https?:\/\//i.test(url) ? picture(guest, url, shell.settings) : null;
    },
  },
};

/** The picture's bytes, usually from what the page has already loaded. Lazy pictures are fetched from their server. */
async function picture(guest: Contents, url: string, trust: Trust): Promise<string | null> {
  const bytes = await guest.loaded(url).catch(() =>
    httpForPage(url, guest.url, trust, { timeoutMs: TIMEOUT_MS, maxBytes: MOST_PICTURE_BYTES }).then(
      ({ ok, body }) => (ok ? body : null),
      () => null,
    ),
  );
  const type = bytes && pictureType(bytes);
  if (!type || bytes.length > MOST_PICTURE_BYTES) return null;
  return `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;
}

const TYPES: [start: string, type: string][] = [
  ['\x89PNG', 'image/png'],
  ['\xff\xd8\xff', 'image/jpeg'],
  ['GIF8', 'image/gif'],
  ['RIFF', 'image/webp'],
  ['BM', 'image/bmp'],
];

/** Detects the image type from its bytes, since the server's content type may be wrong. */
function pictureType(bytes: Uint8Array): string | null {
  const start = Buffer.from(bytes.subarray(0, 400)).toString('latin1');
  const known = TYPES.find(([first]) => start.startsWith(first));
  if (known) return known[1];
  if (/^....ftyp(?:avif|avis)/s.test(start)) return 'image/avif';
  return /^\s*(?:<\?xml[^>]*>\s*)?(?:<!--.*?-->\s*)*(?:<!DOCTYPE svg[^>]*>\s*)?<svg[\s>]/is.test(start)
    ? 'image/svg+xml'
    : null;
}
