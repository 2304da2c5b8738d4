/** Copies the picture at a point of a page to the clipboard, even one that the page itself can't read. */
import { OWN_WORLD } from '../contents.ts';
import { copyPicture, type RunOnPage } from '../desktop/engine-page.ts';
import type { Page } from './page.ts';

export async function copyImage(page: Page, run: RunOnPage, x: number, y: number): Promise<void> {
  const address = (await page.run(
    `(() => {
    const found = document.elementsFromPoint(${Number(x)}, ${Number(y)}).find((element) => element instanceof HTMLImageElement || element instanceof HTMLCanvasElement);
    return found instanceof HTMLCanvasElement ? found.toDataURL() : found?.currentSrc ?? '';
  })()`,
    { world: OWN_WORLD },
  )) as string;
  if (!address) throw new Error('There is no image here.');
  await copyPicture(run, bytesOf(page, address));
}

async function bytesOf(page: Page, address: string): Promise<Uint8Array> {
  if (address.startsWith('data:')) return Buffer.from(await (await fetch(address)).arrayBuffer());
  return page.loaded(address);
}
