/** Pictures in their encoded form. Their size is read from the bytes; the engine draws new sizes and formats on a hidden page. */
import { readFile } from 'node:fs/promises';
import type { Picture, Pictures } from '../pictures.ts';

export type Redraw = (
  bytes: Uint8Array,
  options: { width?: number; type: 'image/png' | 'image/jpeg'; quality?: number },
) => Promise<Uint8Array>;

export class EncodedPicture implements Picture {
  static redraw: Redraw = () => Promise.reject(new Error('The engine is not running.'));

  readonly width: number;
  readonly height: number;
  readonly #bytes: Uint8Array;
  /** A width other than that of the bytes. The image is redrawn only once, in the format that is finally requested. */
  readonly #scaled: { width?: number };

  constructor(bytes: Uint8Array, scaledTo?: number) {
    this.#bytes = bytes;
    const { width, height } = sizeOf(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
    this.#scaled = scaledTo === undefined || scaledTo === width ? {} : { width: scaledTo };
    this.width = scaledTo ?? width;
    this.height = scaledTo === undefined ? height : Math.max(1, Math.round((height * scaledTo) / width));
  }

  static from(bytes: Uint8Array): EncodedPicture {
    return new EncodedPicture(bytes);
  }

  get empty(): boolean {
    return this.width === 0 || this.height === 0;
  }

  async resize(width: number): Promise<Picture> {
    return this.empty || width === this.width ? this : new EncodedPicture(this.#bytes, width);
  }

  async toPng(): Promise<Uint8Array> {
    return isPng(this.#bytes) && !this.#scaled.width
      ? this.#bytes
      : EncodedPicture.redraw(this.#bytes, { ...this.#scaled, type: 'image/png' });
  }

  async toJpeg(quality: number): Promise<Uint8Array> {
    return EncodedPicture.redraw(this.#bytes, { ...this.#scaled, type: 'image/jpeg', quality });
  }
}

export const enginePictures: Pictures = {
  fromBytes: async (bytes) => new EncodedPicture(bytes),
  fromFile: async (path) => new EncodedPicture(await readFile(path)),
};

const isPng = (bytes: Uint8Array) => bytes[0] === 0x89 && bytes[1] === 0x50;

/** The size of a PNG or JPEG; zero for anything else. */
function sizeOf(bytes: Buffer): { width: number; height: number } {
  if (isPng(bytes) && bytes.length > 24) return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
  for (
    let at = 2;
    bytes[0] === 0xff && at + 9 < bytes.length && bytes[at] === 0xff;
    at += 2 + bytes.readUInt16BE(at + 2)
  ) {
    const marker = bytes[at + 1]!;
    // Frame headers; three markers in this range mean something else.
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker))
      return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
  }
  return { width: 0, height: 0 };
}
