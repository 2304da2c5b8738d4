/**
 * Where the browser has sent a page, until the page is there. What the engine reports about the previous address can arrive later, and
 * must not change this.
 */
import type { GuestView, GuestViewEvents } from './guest-view.ts';

export class PageWay {
  readonly #view: GuestView;
  #target: string | null;
  /** The address that the page was loading before. */
  #overtaken: string | null = null;
  /** False until the page starts loading `#target`: an end reported earlier belongs to the previous address. */
  #hasSetOut = true;
  /** The engine starts the first address asynchronously, which would override another one loaded before that. */
  #hasBegun = false;
  /** The address that waits for that start. */
  #next: string | null = null;

  constructor(view: GuestView, url: string) {
    this.#view = view;
    this.#target = url;
    // A blank page only reports that it is attached.
    for (const event of [url === 'about:blank' ? 'attached' : 'start-loading', 'load-failed'] as const)
      view.on(event, () => this.#begun());
    view.on('sets-out', () => {
      this.#hasSetOut = true;
    });
    view.on('load-failed', ({ url: failed }) => {
      if (failed === this.#target) this.#hasSetOut = true; // no page can open it
    });
    view.on('stop-loading', () => {
      if (this.#hasSetOut) this.#target = null;
    });
  }

  /** Null once the page has loaded. */
  get target(): string | null {
    return this.#target;
  }

  load(url: string): void {
    this.#overtaken = this.#target;
    this.#target = url;
    this.#hasSetOut = false;
    if (this.#hasBegun) this.#view.load(url);
    else this.#next = url;
  }

  /** Whether this is the document that was loading. */
  arrives({ url, mainFrame }: GuestViewEvents['navigate'][0]): boolean {
    if (!mainFrame || this.#target === null || (url === this.#overtaken && url !== this.#target)) return false;
    this.#target = null;
    return true;
  }

  #begun(): void {
    this.#hasBegun = true;
    const next = this.#next;
    this.#next = null;
    if (next !== null) this.#view.load(next);
  }
}
