/** Copies the picture at a point of a page to the clipboard, even one that the page itself can't read. */
import { OWN_WORLD } from '../contents.ts';
import type { RunOnPage } from '../desktop/engine-page.ts';
import type { Page } from './page.ts';
import { EncodedPicture } from './pictures.ts';

export async function copyImage(page: Page, run: RunOnPage, x: number, y: number): Promise<void> {
  const address = (await page.run(
    `(() => {
    const found = document.elementsFromPoint(${Number(x)}, ${Number(y)}).find((element) => element instanceof HTMLImageElement || element instanceof HTMLCanvasElement);
    return found instanceof HTMLCanvasElement ? found.toDataURL() : found?.currentSrc ?? '';
  })()`,
    { world: OWN_WORLD },
  )) as string;
  const bytes = await bytesOf(page, address);
  const png = Buffer.from(await EncodedPicture.from(bytes).toPng()).toString('base64');
  await run(`(async () => {
    const blob = new Blob([Uint8Array.fromBase64('${png}')], { type: 'image/png' });
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': blob })]);
  })()`);
}

async function bytesOf(page: Page, address: string): Promise<Uint8Array> {
  if (!address) throw new Error('There is no image here.');
  if (address.startsWith('data:')) return Buffer.from(await (await fetch(address)).arrayBuffer());
  return page.loaded(address);
}
