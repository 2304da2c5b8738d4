/** A page as a person meets it: looked at, clicked, typed into. The chrome page of a window and the visited pages are alike. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Fields, PageGone, type Protocol } from './protocol.ts';

export type Point = { x: number; y: number };
/** What to point at: a CSS selector, text that an element shows ("text=New tab"), or a place in the page. */
export type Target = string | Point;

// Long, since a window was seen to need half a minute with several engines on few processors. An expression that holds is seen at once
// all the same.
const TIMEOUT = 60_000;
/** The longest wait for the answer to a key or a click. A page that takes longer gets the key or click all the same. */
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

  /**
   * The value of an expression in the page's own world; a promise is waited for. The engine takes the expression for something that
   * the user has done.
   */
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

  /** Waits until an expression holds, and answers its value. A page that is just loading counts as "not yet". */
  async until<Value = unknown>(expression: string, timeout = TIMEOUT): Promise<Value> {
    try {
      // An element cannot be handed over, so `true` stands for it.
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

  /** What can be read on the page right now. */
  text(): Promise<string> {
    return this.run('document.body.innerText');
  }

  /** The middle of an element once it is there and no longer moves. */
  async find(target: Target): Promise<Point> {
    if (typeof target !== 'string') return target;
    return await this.until<Point>(`(async () => {
      const wanted = ${JSON.stringify(target)};
      // A preview or a tip may show the same text, and takes no press.
      const shown = (element) =>
        element.checkVisibility({ visibilityProperty: true }) &&
        element.getBoundingClientRect().width > 0 &&
        getComputedStyle(element).pointerEvents !== 'none';
      const all = wanted.startsWith('text=')
        ? [...document.querySelectorAll('body *')].filter((element) => element.innerText?.trim() === wanted.slice(5)).reverse()
        : [...document.querySelectorAll(wanted)];
      const element = all.find(shown);
      if (!element) return null;
      element.scrollIntoViewIfNeeded();
      const before = element.getBoundingClientRect();
      // The engine gives a page no press before it has drawn it, and people press what they see. Nothing is drawn out of sight.
      await new Promise((resolve) => {
        requestAnimationFrame(() => requestAnimationFrame(resolve));
        setTimeout(resolve, 500);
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

  /** Presses at one place, moves in steps as a hand does, and lets go at another. `during` runs before the end. */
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

  /** Types a text key by key where the focus is. */
  async type(text: string): Promise<void> {
    for (const character of text) await this.press(character === '\n' ? 'Enter' : character);
  }

  /** One key with its modifiers, written like "Control+Shift+T" or "Enter". */
  async press(keys: string): Promise<void> {
    const names = keys === '+' ? ['+'] : keys.split(/\+(?=.)/);
    const key = names.pop() ?? '';
    const modifiers = names.reduce((sum, name) => sum | (MODIFIERS[name] ?? 0), 0);
    const event: Fields = { modifiers, ...keyFields(key, modifiers) };
    await this.#input('Input.dispatchKeyEvent', { type: event.text ? 'keyDown' : 'rawKeyDown', ...event });
    await this.#input('Input.dispatchKeyEvent', { type: 'keyUp', ...event, text: undefined });
  }

  /** Waits until the page has the keyboard for good: the engine moves it in steps, within which no hand is as fast as a test. */
  async hasKeyboard(): Promise<void> {
    await this.until(
      'document.hasFocus() && new Promise((resolve) => setTimeout(() => resolve(document.hasFocus()), 150))',
    );
  }

  /** Writes a PNG file, for a person to look at. */
  async screenshot(file: string): Promise<void> {
    const { data } = await this.send('Page.captureScreenshot');
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, Buffer.from(data as string, 'base64'));
  }

  /** Ends the page's process as a fault in it would. */
  crash(): void {
    this.send('Page.crash').catch(() => {}); // never answered
  }

  #mouse(type: string, point: Point, more: Fields = {}): Promise<void> {
    return this.#input('Input.dispatchMouseEvent', { type, ...point, pointerType: 'mouse', ...more });
  }

  /**
   * Sends a key or a click, which may close the page it was meant for: the session's own or one embedded in that. Then the engine may
   * never answer.
   */
  async #input(method: string, event: Fields): Promise<void> {
    const answer = this.send(method, event).catch((error) => {
      if (!(error instanceof PageGone)) throw error;
    });
    await Promise.race([answer, new Promise((resolve) => setTimeout(resolve, INPUT_MS))]);
  }
}

/** Opens an address in a new tab as a person does. `from` is where the keyboard is. */
export async function openTab(frame: Page, address: string, from = frame): Promise<void> {
  await from.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await fillAddress(frame, address);
  await frame.press('Alt+Enter');
}

/** Fills the address field like a person who looks at it: in the field's first moment the page may still get what is typed. */
export async function fillAddress(frame: Page, address: string): Promise<void> {
  await until(async () => {
    await frame.run("document.querySelector('.cmdk input').select()");
    await frame.send('Input.insertText', { text: address });
    return frame.run(`document.querySelector('.cmdk input').value === ${JSON.stringify(address)}`);
  }, 'the address in its field');
}

/** Picks what the palette finds first, by words that stand in its row; `from` is the page that has the keyboard. */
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
 * Resolves when the frame knows how far the page is scrolled and what stands in its forms, which it hears a quarter of a second after
 * the last change. The page counts both that time and the one here, so a slow machine changes nothing.
 */
export async function noted(frame: Page, page: Page): Promise<void> {
  await page.run('new Promise((resolve) => setTimeout(resolve, 400))');
  await frame.run('new Promise((resolve) => requestIdleCallback(() => resolve()))');
}

/** Thrown while something is waited for that can no longer come. */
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
    // Each question is work for the engine, which on a busy machine would have less and less time for what is waited for.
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
