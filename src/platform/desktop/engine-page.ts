/** What the engine can do for the main process on a hidden page of our own app: clipboard, displays, pictures. */
import type { Clipboard, Display, Displays } from '../desktop.ts';
import { Emitter } from '../events.ts';
import type { Rect } from '../window.ts';
import type { Pixels } from './tray.ts';

/** Runs a script on that page and resolves with its awaited value. Rejects if the engine ends meanwhile. */
export type RunOnPage = (script: string) => Promise<unknown>;

export function createClipboard(run: RunOnPage): Clipboard {
  return {
    async writeText(text, markup) {
      const rich = JSON.stringify({ 'text/plain': text, 'text/html': markup });
      await run(
        markup === undefined
          ? `navigator.clipboard.writeText(${JSON.stringify(text)})`
          : `navigator.clipboard.write([new ClipboardItem(${rich})])`,
      );
    },
    readText: async () => (await run('navigator.clipboard.readText()')) as string,
  };
}

export type DrawOptions = { width?: number; type: 'image/png' | 'image/jpeg'; quality?: number };

const base64 = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');

// Drawn in the page, not in this process: images come from outside, and the page's process is made for them. Uses "toDataURL" because a
// hidden page gets its blobs only after a second.
const draw = (bytes: Uint8Array, width: number | undefined, result: string) => `(async () => {
  const bytes = Uint8Array.fromBase64('${base64(bytes)}');
  const picture = await createImageBitmap(new Blob([bytes])).catch(async () => {
    const drawing = Object.assign(new Image(), { src: 'data:image/svg+xml;base64,' + bytes.toBase64() }); // which only elements can read
    await drawing.decode();
    return drawing;
  });
  const width = ${width ?? 'picture.width'}, height = Math.max(1, Math.round(picture.height * width / picture.width));
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d', { willReadFrequently: true });
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, width, height);
  picture.close?.();
  return ${result};
})()`;

/** Converts an image to another size or format; the height follows the width. */
export async function redraw(
  run: RunOnPage,
  bytes: Uint8Array,
  { width, type, quality = 90 }: DrawOptions,
): Promise<Uint8Array> {
  const url = (await run(draw(bytes, width, `canvas.toDataURL('${type}', ${quality / 100})`))) as string;
  return Buffer.from(url.slice(url.indexOf(',') + 1), 'base64');
}

const PNG = "Uint8Array.fromBase64(canvas.toDataURL('image/png').split(',')[1])";

/** Copies an image. A large photo takes a while, and a paste in the meantime must not insert what was copied before. */
export async function copyPicture(run: RunOnPage, bytes: Promise<Uint8Array>): Promise<void> {
  const [picture] = await Promise.all([bytes, run("navigator.clipboard.writeText('')")]);
  const item = `new ClipboardItem({ 'image/png': new Blob([${PNG}], { type: 'image/png' }) })`;
  await run(draw(picture, undefined, `navigator.clipboard.write([${item}])`));
}

export async function pixelsOf(run: RunOnPage, bytes: Uint8Array): Promise<Pixels> {
  const [width, height, rgba] = (await run(
    draw(
      bytes,
      undefined,
      '[width, height, new Uint8Array(context.getImageData(0, 0, width, height).data.buffer).toBase64()]',
    ),
  )) as [number, number, string];
  return { width, height, rgba: Buffer.from(rgba, 'base64') };
}

type Screen = { bounds: Rect; workArea: Rect; scale: number; primary: boolean; label: string };

const SCREENS = `(globalThis.screenDetails ??= getScreenDetails())`;
const READ = `${SCREENS}.then(({ screens }) => screens.map((screen) => ({
  bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
  workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
  scale: screen.devicePixelRatio, primary: screen.isPrimary, label: screen.label,
})))`;
const CHANGE = `${SCREENS}.then((details) => new Promise((resolve) => {
  for (const screen of details.screens) screen.addEventListener('change', resolve, { once: true });
  details.addEventListener('screenschange', resolve, { once: true });
})).then(() => {})`;

/** A mirror of the engine's list, so that it can be read synchronously. */
export class EngineDisplays extends Emitter<{ changed: [] }> implements Displays {
  #displays: Display[];
  readonly #run: RunOnPage;

  /** The engine takes a second to list them, so the last run's list is used until `start` has finished. */
  constructor(run: RunOnPage, remembered: Display[] = []) {
    super();
    this.#run = run;
    this.#displays = remembered;
  }

  /** Resolves when the list is available, and updates it until the signal aborts. */
  async start(signal: AbortSignal): Promise<void> {
    await this.#update();
    void this.#follow(signal);
  }

  all(): Display[] {
    return this.#displays;
  }

  matching(rect: Rect): Display {
    const shared = ({ bounds }: Display) => overlap(bounds, rect);
    const best = this.#displays.toSorted(
      (a, b) => shared(b) - shared(a) || distance(a.bounds, rect) - distance(b.bounds, rect),
    )[0];
    if (!best) throw new Error('There is no display');
    return best;
  }

  async #update(): Promise<void> {
    const before = JSON.stringify(this.#displays);
    await this.#read();
    if (JSON.stringify(this.#displays) !== before) this.emit('changed');
  }

  async #read(): Promise<void> {
    const seen = new Map<string, number>();
    this.#displays = ((await this.#run(READ)) as Screen[]).map(({ label, ...display }) => {
      // The same display keeps its number across restarts and wherever it is placed; identical displays are distinguished by order.
      const name = `${label} ${display.bounds.width}x${display.bounds.height}`;
      const twin = seen.get(name) ?? 0;
      seen.set(name, twin + 1);
      return { id: numberFor(`${name} ${twin}`), ...display };
    });
  }

  async #follow(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      try {
        await this.#run(CHANGE);
        await this.#update();
      } catch {
        await new Promise((resolve) => setTimeout(resolve, 1000).unref()); // the engine is restarting
      }
    }
  }
}

function numberFor(text: string): number {
  let hash = 7;
  for (const sign of text) hash = (hash * 31 + sign.codePointAt(0)!) % 0x7fffffff;
  return hash;
}

function overlap(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

const distance = (a: Rect, b: Rect) =>
  Math.hypot(a.x + a.width / 2 - b.x - b.width / 2, a.y + a.height / 2 - b.y - b.height / 2);
