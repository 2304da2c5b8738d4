/*
 * Sends writes of different sizes through writeTo into one in-memory stream that is at first
 * unread, then resumed, paused and destroyed.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { writeTo } from './write-to.ts';

test('writes wait for a slow reader but not a closed one, and are rejected before they fill the memory', async () => {
  const stream = new PassThrough();
  const heard: string[] = [];
  const write = (name: string, length: number) => writeTo(stream, 'x'.repeat(length)).then(() => heard.push(name));
  await write('short', 10);
  // With no reader, these 70 million characters stay counted in writableLength, above the limit of
  // 64 million.
  const long = write('long', 70_000_000);
  await expect(write('more', 1)).rejects.toThrow('Too much data is already waiting');
  expect(heard).toEqual(['short']);
  stream.resume();
  await long;

  stream.pause();
  const lost = write('lost', 100_000);
  stream.destroy();
  await lost;
  await write('late', 1);
  expect(heard).toEqual(['short', 'long', 'lost', 'late']);
});
