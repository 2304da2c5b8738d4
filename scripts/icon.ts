/** Draws the app's icon, a white "Q" ring on the brand's orange, so that the repository holds no binary file. */
import { crc32, deflateSync } from 'node:zlib';

export function drawIcon(size: number): Uint8Array {
  const rows = Buffer.alloc(size * (size * 4 + 1));
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      const [red, green, blue, alpha] = pixel((x + 0.5) / size, (y + 0.5) / size, 1.5 / size);
      rows.set([red, green, blue, alpha], y * (size * 4 + 1) + 1 + x * 4);
    }
  }
  const head = Buffer.alloc(13);
  head.writeUInt32BE(size, 0);
  head.writeUInt32BE(size, 4);
  head.set([8, 6], 8);
  return Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    chunk('IHDR', head),
    chunk('IDAT', deflateSync(rows, { level: 9 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

/** Color at a point of the unit square; `soft` is the width over which edges fade. */
function pixel(x: number, y: number, soft: number): [number, number, number, number] {
  const inside = (distance: number) => Math.min(1, Math.max(0, 0.5 - distance / soft));
  const corner = 0.22;
  const beyond = (value: number) => Math.max(0, Math.abs(value - 0.5) - (0.5 - corner));
  const tile = inside(Math.hypot(beyond(x), beyond(y)) - corner);
  const ring = inside(Math.abs(Math.hypot(x - 0.5, y - 0.48) - 0.22) - 0.055);
  const along = Math.min(0.86, Math.max(0.58, (x + y) / 2 + 0.01));
  const tail = inside(Math.hypot(x - along + 0.02, y - along) - 0.05);
  const white = Math.max(ring, tail);
  const mix = (colour: number) => Math.round(colour + (255 - colour) * white);
  return [mix(0xff), mix(0x55), mix(0x00), Math.round(tile * 255)];
}

function chunk(type: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  frame.writeUInt32BE(crc32(body), 4);
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)]);
}
