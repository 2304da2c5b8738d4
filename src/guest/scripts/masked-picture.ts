/** In a window's own page, which knows where its visited pages are. Of them only colours and shapes are left. */
import type { PageScripts } from '../../shared/page-scripts.ts';

/** Of the picture's pixels, in each direction. */
const GRAIN = 24;

const run: PageScripts['masked-picture'] = async (picture) => {
  const image = await createImageBitmap(await (await fetch(picture)).blob());
  const canvas = new OffscreenCanvas(image.width, image.height);
  const pen = canvas.getContext('2d')!;
  pen.drawImage(image, 0, 0);
  const scale = image.width / innerWidth;
  for (const page of document.querySelectorAll('controlledframe, .reader, .page-preview')) {
    const box = page.getBoundingClientRect();
    const [x, y, width, height] = [box.x, box.y, box.width, box.height].map((side) => Math.round(side * scale)) as [
      number,
      number,
      number,
      number,
    ];
    if (width <= 0 || height <= 0) continue;
    const small = new OffscreenCanvas(Math.ceil(width / GRAIN), Math.ceil(height / GRAIN));
    small.getContext('2d')!.drawImage(image, x, y, width, height, 0, 0, small.width, small.height);
    pen.drawImage(small, 0, 0, small.width, small.height, x, y, width, height);
  }
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.7 });
  const bytes = new Uint8Array(await blob.arrayBuffer()) as Uint8Array & { toBase64(): string };
  return `data:image/jpeg;base64,${bytes.toBase64()}`;
};
export default run;
