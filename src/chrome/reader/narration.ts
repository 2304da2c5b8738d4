/** Reads an article aloud, piece by piece, and highlights the sentence that is being read. */
import { ask } from '../host/vantle.ts';
import { settings } from '../state/boot-record.ts';
import { Speech } from './speech.ts';
import { domPos, extractText, nearestScrollDelta, sentence, splitSegments, type TextMap } from './text-map.ts';
import { loadVoicePref } from './voices.ts';

const HIGHLIGHT = 'reader-tts';
/** If less text than this is left, "Listen" starts the article over. */
const REST = 5;

export type NarrationState = {
  isListening: boolean;
  /** The voice's position, as the slider shows it. */
  at: number;
  length: number;
  voice: string;
};

/**
 * Holds the extracted text, the state that the bar shows, and the connection to the voice.
 * Positions are character offsets into that text. A start that resumes after waiting compares its
 * turn with #turn, and gives up if a later action took over.
 */
export class Narration {
  state: NarrationState;
  readonly #body: HTMLElement;
  readonly #map: TextMap;
  readonly #changed = new Set<() => void>();
  #speech: Promise<Speech | null> | null = null;
  /** Where the voice continues; null at the start and after the end. */
  #position: number | null = null;
  #isScrubbing = false;
  /** Incremented by each start, pause, and seek, which cancel what came before. */
  #turn = 0;

  constructor(body: HTMLElement) {
    this.#body = body;
    this.#map = extractText(body);
    this.state = { isListening: false, at: 0, length: this.#map.text.length, voice: loadVoicePref() };
  }

  /**
   * An arrow function, like read, because useSyncExternalStore calls both without the object.
   */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#changed.add(listener);
    return () => this.#changed.delete(listener);
  };
  readonly read = (): NarrationState => this.state;

  toggle(): void {
    if (this.state.isListening) this.pause();
    else void this.start();
  }

  async start(from = this.#position ?? 0): Promise<void> {
    const { text } = this.#map;
    let at = Math.max(0, Math.min(from, text.length));
    // With 1000 characters, 996 leaves 4 and starts over at 0, while 995 leaves 5 and goes on from
    // there.
    if (text.length - at < REST) at = 0;
    if (!text.slice(at).trim()) return;
    const turn = ++this.#turn;
    this.#position = at;
    const speech = await this.#connect();
    // Connecting takes time: a pause or another start in between has raised #turn, and this call
    // must not speak.
    if (turn !== this.#turn || !speech) return;
    speech.stop();
    this.#set({ isListening: true, at });
    try {
      await speech.warmup().catch(() => {}); // the first spoken text reports what is wrong
      for (const segment of splitSegments(text.slice(at))) {
        if (turn !== this.#turn) return;
        // A copy for the callback, whose index counts from the start of the segment: 12 in a
        // segment at 300 is place 312.
        const start = at;
        await speech.play(segment, {
          voice: this.state.voice,
          onSubtitleIndex: (char) => turn === this.#turn && this.#heard(start + char),
        });
        // Stays right only if the segments follow each other without leaving out a character.
        at += segment.length;
      }
      if (turn === this.#turn) this.#position = null;
    } catch {} // the voice stops where it was, and Listen tries again
    if (turn === this.#turn) this.#set({ isListening: false });
  }

  pause(): void {
    this.#turn++;
    void this.#speech?.then((speech) => speech?.stop());
    this.#set({ isListening: false });
  }

  /**
   * A text being read was requested with the old voice, so it is stopped and continued with the
   * new one from #position, the last place heard.
   */
  speakWith(voice: string): void {
    const goesOn = this.state.isListening;
    if (goesOn) this.pause();
    this.#set({ voice });
    if (goesOn) void this.start();
  }

  /** The user moves the slider. */
  scrub(at: number): void {
    this.#isScrubbing = true;
    this.#set({ at });
    this.#show(at);
  }

  /**
   * Pointer and key events can both end a move, and only the first one after it counts. The voice
   * then starts at the slider's place, even if it was paused.
   */
  release(): void {
    if (!this.#isScrubbing) return;
    this.#isScrubbing = false;
    void this.start(this.state.at);
  }

  end(): void {
    this.#turn++;
    CSS.highlights.delete(HIGHLIGHT);
    void this.#speech?.then((speech) => speech?.close());
  }

  #connect(): Promise<Speech | null> {
    const open = async () => {
      const token = await ask('quib-token');
      return typeof token === 'string' && token ? new Speech(token, settings().serviceOrigin) : null;
    };
    // Each call waits for the one before, so two quick starts share a connection. A lost one, or
    // none for want of a token, is opened anew.
    this.#speech = (this.#speech ?? Promise.resolve(null)).then((speech) =>
      speech && !speech.isLost ? speech : open(),
    );
    return this.#speech;
  }

  #heard(at: number): void {
    // The position is kept up to date even while the slider is held, when the voice must not move
    // the slider or the highlight.
    this.#position = at;
    if (this.#isScrubbing) return;
    this.#set({ at });
    this.#show(at);
  }

  #show(at: number): void {
    const [from, to] = sentence(this.#map.text, at).map((place) => domPos(this.#map, place));
    if (!from || !to) return;
    const range = new Range();
    range.setStart(from.node, from.offset);
    range.setEnd(to.node, to.offset);
    CSS.highlights.set(HIGHLIGHT, new Highlight(range));
    const view = this.#body.closest('.reader-scroll');
    const box = range.getBoundingClientRect();
    if (view && box.height > 0) view.scrollTop += nearestScrollDelta(box, view.getBoundingClientRect());
    else from.node.parentElement?.scrollIntoView({ block: 'nearest' });
  }

  #set(change: Partial<NarrationState>): void {
    // A new object each time: useSyncExternalStore compares by identity and would miss a change
    // made in place.
    this.state = { ...this.state, ...change };
    for (const listener of this.#changed) listener();
  }
}
