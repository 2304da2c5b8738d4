/** Runs in a window's own page, which knows what is private there and where. Only colors and shapes remain of those parts. */
import type { PageScripts } from '../../shared/page-scripts.ts';

/** How many of the picture's pixels become one, in each direction. */
const GRAIN = 24;
/** Page contents, typed text, and lists in panels: history, passwords, conversations. */
const PRIVATE = [
  'controlledframe',
  '.reader',
  '.page-preview',
  '.page-dialog',
  '.chat-rows',
  '[data-id=rail-chat-menu]',
  '.toast',
  '.panel-body',
  '.cmdk',
].join();

const run: PageScripts['masked-picture'] = async (picture) => {
  const image = await createImageBitmap(await (await fetch(picture)).blob());
  const canvas = new OffscreenCanvas(image.width, image.height);
  const pen = canvas.getContext('2d')!;
  pen.drawImage(image, 0, 0);
  const scale = image.width / innerWidth;
  for (const element of document.querySelectorAll(PRIVATE)) {
    const [left, top, right, bottom] = shownPart(element).map((side) => Math.round(side * scale)) as Box;
    const [x, y, width, height] = [left, top, right - left, bottom - top];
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

type Box = [left: number, top: number, right: number, bottom: number];

/** Excludes parts that are scrolled out of view or collapsed, since something else is shown there. */
function shownPart(element: Element): Box {
  const own = element.getBoundingClientRect();
  let box: Box = [own.left, own.top, own.right, own.bottom];
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (getComputedStyle(around).overflowY === 'visible') continue;
    const { left, top, right, bottom } = around.getBoundingClientRect();
    box = [Math.max(box[0], left), Math.max(box[1], top), Math.min(box[2], right), Math.min(box[3], bottom)];
  }
  return box;
}
