import type { Writable } from 'node:stream';

/** At most this many bytes, or characters of text, wait for a slow reader. */
const MOST_WAITING = 64_000_000;

/** Writes, and resolves when the stream accepts more or never will. Callers that don't wait are refused once too much is in flight. */
export async function writeTo(stream: Writable, data: string | Buffer): Promise<void> {
  if (!stream.writable) return;
  if (stream.writableLength > MOST_WAITING)
    throw new Error('Too much data is already waiting. Continue once the last call has returned.');
  if (stream.write(data)) return;
  await new Promise<void>((resolve) => {
    const settle = () => {
      stream.off('drain', settle).off('close', settle);
      resolve();
    };
    stream.on('drain', settle).on('close', settle);
  });
}
