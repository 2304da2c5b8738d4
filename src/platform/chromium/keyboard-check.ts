/**
 * Whether a page has the keyboard, as it says. One whose process was taken over could say so at any time, to read what is typed in the
 * other half of a split view or to type there. The engine knows better: it hands every key to the page that has the keyboard. So with
 * several visited pages in sight, we send the release of a key that no keyboard has, and only that page can tell us its number.
 */
import { randomInt } from 'node:crypto';
import { FIRST_SECRET_KEY } from '../../shared/guest-reports.ts';
import { OWN_WORLD } from '../contents.ts';
import type { EngineWindow } from './engine-window.ts';
import type { Page } from './page.ts';
import type { EngineWindows } from './windows.ts';

/** How long a hung page may keep others from getting the keyboard. */
const ANSWER_MS = 1000;
/** On a busy machine, the last keys can arrive this long after another page got the keyboard. */
const LAST_KEYS_MS = 5000;

type Told = { act(): void; isHarmless: boolean };

export class KeyboardCheck {
  readonly #windows: EngineWindows;
  /** The page of each window that has the keyboard, or had it last. */
  readonly #holders = new WeakMap<object, Page>();
  /** When another page of the window got the keyboard. */
  readonly #leftAt = new WeakMap<Page, number>();
  /** What a page has told while the engine is being asked about it. */
  readonly #waiting = new WeakMap<Page, Told[]>();
  readonly #asked = new Map<number, (holder: Page | null) => void>();

  constructor(windows: EngineWindows) {
    this.#windows = windows;
  }

  /** The page has got the keyboard. */
  came(page: Page): void {
    const window = page.window ?? page;
    const before = this.#holders.get(window);
    if (before === page) return;
    if (before) this.#leftAt.set(before, performance.now());
    this.#holders.set(window, page);
  }

  /** Acts if the page has the keyboard now. */
  whenHere(page: Page, act: () => void): void {
    this.#hear(page, this.#isSure(page), { act, isHarmless: false });
  }

  /** Acts if the page has the keyboard, or had it until recently. */
  whenTyped(page: Page, act: () => void): void {
    const wasHere = performance.now() - (this.#leftAt.get(page) ?? Number.NEGATIVE_INFINITY) < LAST_KEYS_MS;
    this.#hear(page, wasHere || this.#isSure(page), { act, isHarmless: false });
  }

  /** Acts in any case, after everything that the page has told before. */
  inTurn(page: Page, act: () => void): void {
    this.#hear(page, true, { act, isHarmless: true });
  }

  /** A page has received the key with this number. */
  answered(page: Page, number: number): void {
    this.#asked.get(number)?.(page);
  }

  #isSure(page: Page): boolean {
    return page.kind === 'chrome' || this.#holders.get(page.window ?? page) === page || this.#beside(page).length === 0;
  }

  #hear(page: Page, isSure: boolean, told: Told): void {
    const waiting = this.#waiting.get(page);
    if (waiting) return void waiting.push(told);
    if (isSure) return told.act();
    const all = [told];
    this.#waiting.set(page, all);
    void this.#hasKeyboard(page).then((has) => {
      this.#waiting.delete(page);
      if (page.destroyed) return;
      if (has) this.came(page);
      for (const { act, isHarmless } of all) if (has || isHarmless) act();
    });
  }

  async #hasKeyboard(page: Page): Promise<boolean> {
    const { frame } = page.window as EngineWindow;
    const number = randomInt(FIRST_SECRET_KEY, 2 ** 31);
    const { promise, resolve } = Promise.withResolvers<Page | null>();
    this.#asked.set(number, resolve);
    const timer = setTimeout(resolve, ANSWER_MS, null);
    // Nobody answers if the key went to a document without our scripts, such as a PDF file. Then the others must have had time to answer.
    const others = [frame, ...this.#beside(page)];
    const respond = () => Promise.allSettled(others.map((other) => other.run('0', { world: OWN_WORLD })));
    void frame
      .releaseKey(number)
      .then(respond)
      .finally(() => resolve(null))
      .catch(() => {}); // the window is gone
    const holder = await promise;
    clearTimeout(timer);
    this.#asked.delete(number);
    return holder === page || holder === null;
  }

  /** The other visited pages in sight in the window. */
  #beside(page: Page): Page[] {
    return page.window ? this.#windows.visitedIn(page.window).filter((other) => other !== page && other.shown) : [];
  }
}
