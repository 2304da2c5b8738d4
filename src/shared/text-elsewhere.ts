/** Tells keys that answer a question from those of a text that is being typed elsewhere when the question appears. */
import { beginsText, type PageKey, passedOn, type Pressed } from './page-key.ts';

/** After a longer pause, the user has finished their text. */
const PAUSE_MS = 800;

export class TextElsewhere {
  readonly #isMeant: (pressedAt: number) => boolean;
  #last = -PAUSE_MS;

  /** `isMeant` tells whether the user could have read the dialog before a key press. */
  constructor(isMeant: (pressedAt: number) => boolean) {
    this.#isMeant = isMeant;
  }

  /** Returns the key if it belongs to such a text. `isInField`: the dialog itself has a field for it. */
  take(event: Pressed & { timeStamp: number }, isInField: boolean): PageKey | null {
    const key = passedOn(event);
    if (!key || key.key === 'Escape' || key.key === 'Tab') return null;
    const isEarly = key.text !== undefined && !this.#isMeant(event.timeStamp);
    const isText = isEarly || (beginsText(key) && !isInField) || event.timeStamp - this.#last < PAUSE_MS;
    if (isText) this.go(event.timeStamp);
    return isText ? key : null;
  }

  /** The user has moved on elsewhere: the keys that follow are for that place. */
  go(time: number): void {
    this.#last = time;
  }

  /** The user has turned to the dialog. */
  end(): void {
    this.#last = -PAUSE_MS;
  }
}
