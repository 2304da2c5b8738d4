/** Files that came in pieces, over several connections. */
import { createReadStream, createWriteStream } from 'node:fs';
import { open, rename, rm, stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';

/** A part of a file, and the position at which it begins there. */
export type Piece = { file: string; start: number };

/** Each piece repeats up to so many bytes of the one before: if they differ, the server has another file there by now. */
export const OVERLAP = 65_536;

export class FileChanged extends Error {}

/** Adds the last piece, `file`, to those before, and puts the whole in its place. */
export async function joinPieces({ pieces, start }: { pieces: Piece[]; start: number }, file: string): Promise<void> {
  const [first, ...others] = pieces;
  if (!first) return;
  for (const piece of [...others, { file, start }]) {
    const length = (await stat(first.file)).size - piece.start;
    const [before, again] = await Promise.all([read(first.file, piece.start, length), read(piece.file, 0, length)]);
    if (!before.equals(again.subarray(0, length)) && again.length > 0)
      throw new FileChanged('The file has changed on its server.');
    await pipeline(createReadStream(piece.file), createWriteStream(first.file, { flags: 'r+', start: piece.start }));
    await rm(piece.file);
  }
  await rename(first.file, file);
}

async function read(file: string, position: number, length: number): Promise<Buffer> {
  await using handle = await open(file);
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position);
  return buffer.subarray(0, bytesRead);
}
