/** Keys that came to the frame though the page should have them, and are sent after it. */
import type { TimedKey } from '../../shared/page-key.ts';
import type { Fields } from './connection.ts';

type Options = {
  send(method: string, params: Fields): Promise<Fields>;
  hasKeyboard(): Promise<boolean>;
  /** Asks the frame to give it, once more. */
  wantKeyboard(): void;
  /** True when the page had letters already that were pressed later, and has put this one before them. */
  insertEarlier(letter: string, time: number): Promise<boolean>;
};

/** Longer than a key needs to come back. */
const ROUND_MS = 1000;
/** Longer than the engine needs to move the keyboard, even on a busy machine. */
const MOVE_MS = 2000;
const LOOK_MS = 50;

/**
 * The engine gives these keys to whoever has the keyboard. As long as that is the frame it passes them on again. So one that comes
 * for the second time waits until the page has the keyboard, or ends here: no key goes round.
 */
export class PassedKeys {
  readonly #options: Options;
  /** By the key's code. */
  readonly #sent = new Map<string, { at: number; time: number }>();
  #last = Promise.resolve();

  constructor(options: Options) {
    this.#options = options;
  }

  press({ key, time }: TimedKey): void {
    const now = performance.now();
    const last = this.#sent.get(key.code);
    const isBack = last !== undefined && now < last.at + ROUND_MS;
    const pressed = isBack ? last.time : time;
    this.#last = this.#last.then(async () => {
      if (isBack && !(await this.#isPagesTurn(now + MOVE_MS))) return;
      const { send, insertEarlier } = this.#options;
      if (key.text && key.text !== '\r' && (await insertEarlier(key.text, pressed))) return;
      this.#sent.set(key.code, { at: performance.now(), time: pressed });
      void send('Input.dispatchKeyEvent', {
        type: key.text ? 'keyDown' : 'rawKeyDown',
        unmodifiedText: key.text,
        ...key,
      });
      void send('Input.dispatchKeyEvent', { type: 'keyUp', ...key, text: undefined });
    });
  }

  async #isPagesTurn(end: number): Promise<boolean> {
    while (!(await this.#options.hasKeyboard())) {
      if (performance.now() > end) return false;
      this.#options.wantKeyboard();
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    }
    return true;
  }
}
