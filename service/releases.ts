/**
 * Versions of the browser, as `npm run release` leaves them in a folder: archives, and beside each one what its publisher signed
 * about it. This service only hands them out.
 */
import { createReadStream } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { RELEASES_PATH } from '../src/shared/settings.ts';
import type { Exchange } from './listen.ts';

/** Returns false if the address has nothing to do with releases. */
export async function answerRelease({ url, request, response }: Exchange, folder: string): Promise<boolean> {
  if (url.pathname === RELEASES_PATH) {
    const names = await readdir(folder).catch(() => []);
    const notes = await Promise.all(
      names.filter((name) => name.endsWith('.json')).map((name) => readFile(join(folder, name), 'utf8')),
    );
    response
      .writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' })
      .end(`[${notes.join(',')}]`);
    return true;
  }
  const name = url.pathname.startsWith(`${RELEASES_PATH}/`) && url.pathname.slice(RELEASES_PATH.length + 1);
  if (!name || !/^[\w.-]+\.tar\.zst$/.test(name)) return false;
  const file = join(folder, name);
  const size = (await stat(file).catch(() => null))?.size;
  if (size === undefined) return false;
  // After a lost connection, the browser requests only the rest.
  const start = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0);
  const isPart = start > 0 && start < size;
  response.writeHead(isPart ? 206 : 200, {
    'content-type': 'application/zstd',
    'content-length': isPart ? size - start : size,
    ...(isPart && { 'content-range': `bytes ${start}-${size - 1}/${size}` }),
  });
  await pipeline(createReadStream(file, isPart ? { start } : {}), response).catch(() => {}); // the client has disconnected
  return true;
}
