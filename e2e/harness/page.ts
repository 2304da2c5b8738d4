/** A page as a person meets it: looked at, clicked, typed into. The chrome page of a window and the visited pages are alike. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { HOST_WORLD } from '../../src/shared/host-wire.ts';
import type { GuestReports } from '../../src/shared/guest-reports.ts';
import { type Fields, PageGone, type Protocol } from './protocol.ts';

export type Point = { x: number; y: number };
/** What to point at: a CSS selector, an element's text ("text=New tab"), or a point on the page. */
export type Target = string | Point;

// Generous, since a window once took half a minute with several engines on few processors. Passing checks return early anyway.
const TIMEOUT = 60_000;
/** The longest wait for a key or click to be acknowledged. A slower page still receives it. */
const INPUT_MS = 10_000;

export class Page {
  readonly protocol: Protocol;
  readonly targetId: string;
  readonly sessionId: string;

  static async attach(protocol: Protocol, targetId: string): Promise<Page> {
    const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
    return new Page(protocol, targetId, sessionId);
  }

  constructor(protocol: Protocol, targetId: string, sessionId: string) {
    this.protocol = protocol;
    this.targetId = targetId;
    this.sessionId = sessionId;
  }

  send(method: string, params: Fields = {}): Promise<Fields> {
    return this.protocol.send(method, params, this.sessionId);
  }

  /** Evaluates an expression in the page's own world and awaits promises. The engine treats this as a user gesture. */
  async run<Value = unknown>(expression: string): Promise<Value> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Value;
  }

  /** Waits until an expression is truthy and returns its value. A page that is still loading counts as "not yet". */
  async until<Value = unknown>(expression: string, timeout = TIMEOUT): Promise<Value> {
    try {
      // Elements can't be serialized, so `true` stands in for them.
      return await until(
        () =>
          this.run<Value>(
            `(async () => { const value = await (${expression}); return value instanceof Node || value; })()`,
          ),
        expression,
        timeout,
      );
    } catch (error) {
      if (error instanceof Ended) throw error;
      const picture = join(
        import.meta.dirname,
        '../../.cache/e2e/failed',
        `${new Date().toISOString().replaceAll(':', '-')}.png`,
      );
      const url = await this.url().catch(() => 'a page that is gone');
      throw new Error(
        `${(error as Error).message}\nin ${url}${await this.screenshot(picture).then(
          () => `, seen in ${picture}`,
          () => '',
        )}`,
      );
    }
  }

  url(): Promise<string> {
    return this.run('location.href');
  }

  /** The text currently visible on the page. */
  text(): Promise<string> {
    return this.run('document.body.innerText');
  }

  /** The center of an element, once it exists and has stopped moving. */
  async find(target: Target): Promise<Point> {
    if (typeof target !== 'string') return target;
    return await this.until<Point>(`(async () => {
      const wanted = ${JSON.stringify(target)};
      // A preview or tooltip may show the same text, but can't be clicked. Neither can text that only screen readers get: whatever lies there
      // would be clicked instead, such as the button that minimizes the window.
      const shown = (element) =>
        element.checkVisibility({ visibilityProperty: true }) &&
        !element.closest('.sr-only') &&
        element.getBoundingClientRect().width > 0 &&
        getComputedStyle(element).pointerEvents !== 'none';
      const all = wanted.startsWith('text=')
        ? [...document.querySelectorAll('body *')].filter((element) => element.innerText?.trim() === wanted.slice(5)).reverse()
        : [...document.querySelectorAll(wanted)];
      const element = all.find(shown);
      if (!element) return null;
      element.scrollIntoViewIfNeeded();
      const before = element.getBoundingClientRect();
      // Users click what they see. Until the engine has shown the element, it sends the click to what was there before, such as the visited
      // page below a card. It begins a fifth picture only once the first is on the screen. Hidden pages are never drawn, hence the timeout.
      await new Promise((resolve) => {
        const draw = (left) => requestAnimationFrame(() => (left > 1 ? draw(left - 1) : resolve()));
        draw(location.protocol === 'isolated-app:' ? 5 : 2);
        setTimeout(resolve, document.hidden ? 500 : 10_000);
      });
      const { x, y, width, height } = element.getBoundingClientRect();
      return before.x === x && before.y === y && { x: x + width / 2, y: y + height / 2 };
    })()`);
  }

  async hover(target: Target): Promise<Point> {
    const point = await this.find(target);
    await this.#mouse('mouseMoved', point);
    return point;
  }

  async click(
    target: Target,
    {
      button = 'left',
      count = 1,
      modifiers = 0,
    }: { button?: 'left' | 'right' | 'middle'; count?: number; modifiers?: number } = {},
  ): Promise<void> {
    const point = await this.hover(target);
    for (let clickCount = 1; clickCount <= count; clickCount++) {
      await this.#mouse('mousePressed', point, { button, clickCount, modifiers });
      await this.#mouse('mouseReleased', point, { button, clickCount, modifiers });
    }
  }

  /** Presses the mouse at one place, moves it in steps like a hand, and releases it at another. `during` runs before the release. */
  async drag(
    from: Target,
    to: Target,
    { steps = 12, during }: { steps?: number; during?: () => Promise<void> } = {},
  ): Promise<void> {
    const start = await this.hover(from);
    await this.#mouse('mousePressed', start, { button: 'left', clickCount: 1 });
    const end = await this.find(to);
    for (let step = 1; step <= steps; step++) {
      const part = step / steps;
      await this.#mouse(
        'mouseMoved',
        { x: start.x + (end.x - start.x) * part, y: start.y + (end.y - start.y) * part },
        { button: 'left', buttons: 1 },
      );
    }
    await during?.();
    await this.#mouse('mouseReleased', end, { button: 'left', clickCount: 1 });
  }

  async scroll(target: Target, deltaY: number): Promise<void> {
    await this.#mouse('mouseWheel', await this.find(target), { deltaX: 0, deltaY });
  }

  /** Types text key by key into the focused element. */
  async type(text: string): Promise<void> {
    for (const character of text) await this.press(character === '\n' ? 'Enter' : character);
  }

  /** Presses one key with its modifiers, such as "Control+Shift+T" or "Enter". `at`: when, if the engine hears of it later. */
  async press(keys: string, at?: number): Promise<void> {
    const names = keys === '+' ? ['+'] : keys.split(/\+(?=.)/);
    const key = names.pop() ?? '';
    const modifiers = names.reduce((sum, name) => sum | (MODIFIERS[name] ?? 0), 0);
    const event: Fields = { modifiers, timestamp: at && at / 1000, ...keyFields(key, modifiers) };
    await this.#input('Input.dispatchKeyEvent', { type: event.text ? 'keyDown' : 'rawKeyDown', ...event });
    await this.#input('Input.dispatchKeyEvent', { type: 'keyUp', ...event, text: undefined });
  }

  /** Tells the main process what only our own scripts may tell, like a page whose process was taken over. */
  forge<Name extends keyof GuestReports>(name: Name, ...details: GuestReports[Name]): Promise<void> {
    return this.#asOurs(`quibHost.send(...${JSON.stringify([name, ...details])})`);
  }

  /** The same for a request. */
  forgeRequest(name: string, ...details: unknown[]): Promise<void> {
    return this.#asOurs(`quibHost.invoke(...${JSON.stringify([name, ...details])}).then(() => 0)`);
  }

  async #asOurs(expression: string): Promise<void> {
    const { executionContextId: contextId } = await this.send('Page.createIsolatedWorld', {
      frameId: this.targetId,
      worldName: HOST_WORLD,
    });
    const { exceptionDetails } = await this.send('Runtime.evaluate', { contextId, expression, awaitPromise: true });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  /** Waits until the page has settled focus: the engine moves it in steps, and only a test is fast enough to type in between. */
  async hasKeyboard(): Promise<void> {
    await this.until(
      'document.hasFocus() && new Promise((resolve) => setTimeout(() => resolve(document.hasFocus()), 150))',
    );
  }

  /** Saves a PNG file for a person to look at. */
  async screenshot(file: string): Promise<void> {
    const { data } = await this.send('Page.captureScreenshot');
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, Buffer.from(data as string, 'base64'));
  }

  /** Crashes the page's process. */
  crash(): void {
    this.send('Page.crash').catch(() => {}); // never answered
  }

  #mouse(type: string, point: Point, more: Fields = {}): Promise<void> {
    return this.#input('Input.dispatchMouseEvent', { type, ...point, pointerType: 'mouse', ...more });
  }

  /** Sends a key or click, which may close its target: the session's own page or one embedded in it. Then the engine may never answer. */
  async #input(method: string, event: Fields): Promise<void> {
    const answer = this.send(method, event).catch((error) => {
      if (!(error instanceof PageGone)) throw error;
    });
    await Promise.race([answer, new Promise((resolve) => setTimeout(resolve, INPUT_MS))]);
  }
}

/** Opens an address in a new tab as a user would. `from` is the page that has the focus. */
export async function openTab(frame: Page, address: string, from = frame): Promise<void> {
  await from.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await fillAddress(frame, address);
  await frame.press('Alt+Enter');
}

/** Fills the address field and checks the result, as a user would: right after it opens, the page may still receive what is typed. */
export async function fillAddress(frame: Page, address: string): Promise<void> {
  await until(async () => {
    await frame.run("document.querySelector('.cmdk input').select()");
    await frame.send('Input.insertText', { text: address });
    return frame.run(`document.querySelector('.cmdk input').value === ${JSON.stringify(address)}`);
  }, 'the address in its field');
}

/** Runs the palette's first match for these words; `from` is the page that has the focus. */
export async function pickInPalette(frame: Page, words: string, from = frame): Promise<void> {
  await from.press('Control+k');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type(words);
  await frame.until(
    `document.querySelector('.cmdk-row')?.innerText.toLowerCase().includes(${JSON.stringify(words.toLowerCase())})`,
  );
  await frame.press('ArrowDown');
  await frame.press('Enter');
}

/**
 * Resolves once the frame knows the page's scroll position and form contents, which are reported a quarter of a second after the last
 * change. Both delays are timed in the page, so this works on slow machines too.
 */
export async function noted(frame: Page, page: Page): Promise<void> {
  await page.run('new Promise((resolve) => setTimeout(resolve, 400))');
  await frame.run('new Promise((resolve) => requestIdleCallback(() => resolve()))');
}

/** Thrown when what we are waiting for can no longer happen. */
export class Ended extends Error {}

export async function until<Value>(
  read: () => Promise<Value> | Value,
  what: string,
  timeout = TIMEOUT,
): Promise<Value> {
  const start = Date.now();
  for (let last: unknown = ''; ; ) {
    try {
      const value = await read();
      if (value) return value;
      last = '';
    } catch (error) {
      if (error instanceof Ended) throw error;
      last = ` (${(error as Error).message})`;
    }
    const waited = Date.now() - start;
    if (waited > timeout) throw new Error(`Not within ${timeout / 1000} s: ${what}${last}`);
    // Each check costs the engine time, which on a busy machine would delay the very thing we are waiting for.
    await new Promise((resolve) => setTimeout(resolve, Math.min(100, Math.max(20, waited / 20))));
  }
}

const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Ctrl: 2, Meta: 4, Shift: 8 };
const CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  ',': 188,
  '-': 189,
  '.': 190,
  '/': 191,
  '=': 187,
  '[': 219,
  ']': 221,
  '\\': 220,
  "'": 222,
  ';': 186,
  '`': 192,
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, 112 + index])),
};

function keyFields(key: string, modifiers: number): Fields {
  const letter = /^[a-z]$/i.test(key);
  const shown =
    letter && modifiers & 8 ? key.toUpperCase() : letter && modifiers ? key.toLowerCase() : key === 'Space' ? ' ' : key;
  const text = key === 'Enter' ? '\r' : shown.length === 1 && !(modifiers & ~8) ? shown : undefined;
  return {
    key: shown,
    text,
    unmodifiedText: text,
    code: letter ? `Key${key.toUpperCase()}` : /^\d$/.test(key) ? `Digit${key}` : key === ' ' ? 'Space' : key,
    windowsVirtualKeyCode: CODES[key] ?? key.toUpperCase().charCodeAt(0),
  };
}
