/** Makes a picture small enough for a message, by trying sizes until one fits. */
import type { Picture } from '../../platform/index.ts';

const MAX_LENGTH = 200 * 1024;
const STEPS = [
  { width: 1280, quality: 70 },
  { width: 1000, quality: 60 },
  { width: 800, quality: 45 },
  { width: 640, quality: 30 },
];

export async function encodeScreenshot(picture: Picture): Promise<string | null> {
  if (picture.empty) return null;
  for (const { width, quality } of STEPS) {
    const sized = picture.width > width ? await picture.resize(width) : picture;
    const url = `data:image/jpeg;base64,${Buffer.from(await sized.toJpeg(quality)).toString('base64')}`;
    if (url.length <= MAX_LENGTH) return url;
  }
  return null;
}
