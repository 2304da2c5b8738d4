/** How far the pages of tabs are scrolled, and their films played, so that the next start shows them at the same place. */
import { type ClosedTabScroll, normalizeClosedTabScroll } from './closed-navigation.ts';
import { type PageStorage, readJson, writeJson } from './storage.ts';
import { whenLeaving } from './when-leaving.ts';

const KEY = 'tab-places';
const MOST = 300;
const SAVE_MS = 2000;

/** The address only as a number, since an address deleted from the history must not remain anywhere. */
type Place = [page: number, x: number, y: number, ...film: number[]];

export class TabPlaces {
  readonly #storage: PageStorage;
  /** What has changed since the last write; null for a page at its top. */
  readonly #news = new Map<string, Place | null>();
  #saving: ReturnType<typeof setTimeout> | undefined;

  constructor(storage: PageStorage) {
    this.#storage = storage;
    whenLeaving(() => this.#save());
  }

  set(tabId: string, url: string, { x, y, film }: ClosedTabScroll): void {
    this.#news.set(tabId, x || y || film ? [numberOf(url), x, y, ...(film ?? [])] : null);
    this.#saving ??= setTimeout(() => this.#save(), SAVE_MS);
  }

  get(tabId: string, url: string): ClosedTabScroll | null {
    const [page, x, y, ...film] = this.#news.get(tabId) ?? this.#read()[tabId] ?? [];
    return page === numberOf(url) ? normalizeClosedTabScroll({ x, y, film }) : null;
  }

  /** Other windows write here too, so replace only what has changed in this one. */
  #save(): void {
    clearTimeout(this.#saving);
    this.#saving = undefined;
    if (this.#news.size === 0) return;
    const places = Object.entries(this.#read()).filter(([tabId]) => !this.#news.has(tabId));
    for (const [tabId, place] of this.#news) if (place) places.push([tabId, place]);
    this.#news.clear();
    writeJson(this.#storage, KEY, Object.fromEntries(places.slice(-MOST)));
  }

  #read(): Record<string, Place> {
    return readJson(this.#storage, KEY, isPlaces) ?? {};
  }
}

const isPlaces = (value: unknown): value is Record<string, Place> =>
  typeof value === 'object' && value !== null && Object.values(value).every(Array.isArray);

export function numberOf(url: string): number {
  let number = 0;
  for (let index = 0; index < url.length; index++) number = (Math.imul(number, 31) + url.charCodeAt(index)) | 0;
  return number;
}
