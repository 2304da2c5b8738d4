import type { Writable } from 'node:stream';

/** More than so many bytes, or letters of a text, never wait for a slow reader. */
const MOST_WAITING = 64_000_000;

/**
 * Writes, and resolves when the other side takes more or never will. Whoever goes on without waiting is refused once too much is on its
 * way.
 */
export async function writeTo(stream: Writable, data: string | Buffer): Promise<void> {
  if (!stream.writable) return;
  if (stream.writableLength > MOST_WAITING)
    throw new Error('Too much is already waiting there. Continue once the last call has been answered.');
  if (stream.write(data)) return;
  await new Promise<void>((resolve) => {
    const settle = () => {
      stream.off('drain', settle).off('close', settle);
      resolve();
    };
    stream.on('drain', settle).on('close', settle);
  });
}
