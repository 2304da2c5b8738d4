/** Plays samples on the audio thread as they arrive, and reports how many have been played. */

declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

/** Reports the time after this many calls that played something. */
const REPORT_EVERY = 6;

export class Pcm16Player extends AudioWorkletProcessor {
  #queue: Float32Array[] = [];
  #block: Float32Array | null = null;
  #at = 0;
  #played = 0;
  #calls = 0;
  #isDraining = false;

  constructor() {
    super();
    this.port.onmessage = ({ data }) => {
      if (data?.type === 'chunk') this.#queue.push(data.samples);
      if (data?.type !== 'stop') return;
      this.#queue = [];
      // #at can stay as it is, since #fill sets it to 0 when it takes the next block.
      this.#block = null;
      this.#played = 0;
      this.#isDraining = false;
    };
  }

  process(_inputs: unknown, outputs: Float32Array[][]): boolean {
    const output = outputs[0]?.[0];
    if (!output) return true;
    const written = this.#fill(output);
    if (written > 0) {
      this.#played += written;
      this.#isDraining = true;
      if (++this.#calls % REPORT_EVERY === 0) this.#tellTime();
    } else if (this.#isDraining) {
      // Happens once each time the samples run out, at the end or because more arrive late. The
      // exact count is sent, since the last report may be up to 5 calls old.
      this.#isDraining = false;
      this.#tellTime();
      this.port.postMessage({ type: 'drained' });
    }
    // True keeps the processor alive while nothing is queued, so that later texts can use it.
    return true;
  }

  /**
   * Copies from as many blocks as it takes, and returns how many samples were real. If 100 are
   * left in a block, an output of 128 takes them and then 28 from the next.
   */
  #fill(output: Float32Array): number {
    let written = 0;
    while (written < output.length) {
      if (!this.#block || this.#at === this.#block.length) {
        this.#block = this.#queue.shift() ?? null;
        this.#at = 0;
        if (!this.#block) break;
      }
      const run = this.#block.subarray(this.#at, this.#at + output.length - written);
      output.set(run, written);
      written += run.length;
      this.#at += run.length;
    }
    output.fill(0, written);
    return written;
  }

  #tellTime(): void {
    this.port.postMessage({ type: 'time', played: this.#played });
  }
}

registerProcessor('pcm16-player', Pcm16Player);
