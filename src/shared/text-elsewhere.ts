/** Tells keys that answer a question from those of a text that is being typed elsewhere when the question appears. */
import { beginsText, type PageKey, passedOn, type Pressed } from './page-key.ts';

/** Whoever pauses for longer has ended their text. */
const PAUSE_MS = 800;

export class TextElsewhere {
  readonly #isMeant: (pressedAt: number) => boolean;
  #last = -PAUSE_MS;

  /** `isMeant` says whether somebody could have read the question before a press. */
  constructor(isMeant: (pressedAt: number) => boolean) {
    this.#isMeant = isMeant;
  }

  /** The key, when it belongs to such a text. `isInField`: the question itself has a field for it. */
  take(event: Pressed & { timeStamp: number }, isInField: boolean): PageKey | null {
    const key = passedOn(event);
    if (!key || key.key === 'Escape' || key.key === 'Tab') return null;
    const isEarly = key.text !== undefined && !this.#isMeant(event.timeStamp);
    const isText = isEarly || (beginsText(key) && !isInField) || event.timeStamp - this.#last < PAUSE_MS;
    if (isText) this.go(event.timeStamp);
    return isText ? key : null;
  }

  /** The user has gone on elsewhere: what follows is for that place. */
  go(time: number): void {
    this.#last = time;
  }

  /** The user has turned to the question. */
  end(): void {
    this.#last = -PAUSE_MS;
  }
}
