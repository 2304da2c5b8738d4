/** Local files that a tab can show. */
import { open } from 'node:fs/promises';
import { extname } from 'node:path';

/**
 * Keys are in lower case with their dot, as `typeOfFile` looks them up. A type listed here wins
 * over the content, so a font stays a font even if its bytes look like text.
 */
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.xhtml': 'application/xhtml+xml',
  '.xml': 'text/xml',
  '.svg': 'image/svg+xml',
  '.pdf': 'application/pdf',
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.flac': 'audio/flac',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.webm': 'video/webm',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
};

/** By the file's name, or else by its first bytes. */
export const typeOfFile = (path: string, start: Uint8Array): string =>
  TYPES[extname(path).toLowerCase()] ?? (start.includes(0) ? 'application/octet-stream' : 'text/plain; charset=utf-8');

/**
 * Fonts, wasm and application/octet-stream match neither half, so a tab refuses them.
 */
const SHOWN = /^(?:text|image|audio|video)\/|^application\/(?:json|pdf|xhtml)/;

/** False also if the file can't be read. */
export async function isShownInTab(path: string): Promise<boolean> {
  try {
    // `await using` closes the file on every way out, also when the read fails.
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4096), 0, undefined, 0);
    // `Buffer.alloc` leaves zeros after the bytes that were read. Without the cut, the 7 bytes of
    // "# Hello" would be followed by 4089 zeros and count as binary. An empty file with an
    // unlisted extension has no zero byte and counts as text.
    return SHOWN.test(typeOfFile(path, buffer.subarray(0, bytesRead)));
  } catch {
    return false;
  }
}
