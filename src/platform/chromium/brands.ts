/**
 * What pages are told about the browser. Chromium 156 names the embedding in each request and to each script, and sign-in pages turn
 * such browsers away. So each page is told what it would hear from an ordinary Chromium: the engine's own words without that name. They
 * are read from the first page after an update of the engine, and stored with its profile.
 */
import { OWN_WORLD } from '../contents.ts';
import type { Fields } from './connection.ts';
import type { StoredFile } from './cookie-mirror.ts';
import type { Page } from './page.ts';

const EMBEDDING = 'ControlledFrame';
const DETAILS = [
  'architecture',
  'bitness',
  'formFactors',
  'fullVersionList',
  'model',
  'platformVersion',
  'uaFullVersion',
  'wow64',
];

export class Brands {
  readonly #file: StoredFile;
  #product = '';
  #userAgent = '';
  #metadata: Fields | null = null;

  constructor(file: StoredFile) {
    this.#file = file;
  }

  /** A new engine is running and reports what it is. */
  started({ product, userAgent }: Fields): void {
    this.#product = product;
    this.#userAgent = userAgent;
    const known = readFile(this.#file);
    this.#metadata = known && known.product === product ? known.metadata : null;
  }

  /** The command that prepares a page; null until a first page has reported its brands. */
  get command(): { method: string; params: Fields } | null {
    const params = { userAgent: this.#userAgent, userAgentMetadata: this.#metadata };
    return this.#metadata && { method: 'Emulation.setUserAgentOverride', params };
  }

  /** Waits for a page with TLS, since pages over plain HTTP are not told the brands. */
  learnFrom(page: Page): void {
    if (this.#metadata) return;
    const off = page.on('dom-ready', async () => {
      if (!this.#metadata && page.url.startsWith('https:')) await this.#read(page).catch(() => {}); // the next page will do
      if (this.#metadata) off();
    });
  }

  async #read(page: Page): Promise<void> {
    const script = `navigator.userAgentData.getHighEntropyValues(${JSON.stringify(DETAILS)})`;
    const told = (await page.run(script, { world: OWN_WORLD })) as Fields;
    if (DETAILS.some((name) => told[name] === undefined)) return; // the site restricts what its pages can see
    const { uaFullVersion: fullVersion, brands, fullVersionList, ...rest } = told;
    const ordinary = (list: Fields[]) => list.filter(({ brand }) => brand !== EMBEDDING);
    this.#metadata = {
      ...rest,
      fullVersion,
      brands: ordinary(brands),
      fullVersionList: ordinary(fullVersionList),
    };
    this.#file.write(Buffer.from(JSON.stringify({ product: this.#product, metadata: this.#metadata })));
    const { method, params } = this.command!;
    page.sendToFrames(method, params);
  }
}

function readFile(file: StoredFile): { product: string; metadata: Fields } | null {
  try {
    return JSON.parse(Buffer.from(file.read() ?? []).toString());
  } catch {
    return null; // the first start
  }
}
