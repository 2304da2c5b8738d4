/** Speaks texts with a voice of the Quibnet service, one at a time, and reports which place is being read. */
import { SPEECH_PATH, type SpeechAnswer, type SpeechRequest } from '../../shared/speech.ts';
import playerUrl from './pcm16-player.ts?worker&url';

/**
 * The character at char is spoken from this sample of its text on.
 */
type Mark = { char: number; sample: number };
type Piece = {
  id: number;
  marks: Mark[];
  /** How many samples have arrived. */
  length: number;
  /**
   * Set once the service has sent everything; until then, having played all that arrived is not
   * the end.
   */
  isWhole: boolean;
  heard(char: number): void;
  done(problem?: Error): void;
};

/**
 * One connection that speaks one piece at a time. Audio and marks arrive over the socket, the
 * player counts what it has played, and #heard turns that count back into a place in the text.
 */
export class Speech {
  readonly #socket: WebSocket;
  readonly #ready = Promise.withResolvers<void>();
  #player: Promise<AudioWorkletNode> | null = null;
  #context: AudioContext | null = null;
  #piece: Piece | null = null;
  #sampleRate = 0;
  #pieces = 0;

  constructor(token: string, serviceOrigin: string) {
    const address = new URL(SPEECH_PATH, serviceOrigin);
    address.protocol = 'wss:';
    this.#socket = new WebSocket(address);
    this.#socket.binaryType = 'arraybuffer';
    this.#socket.onopen = () => this.#send({ token });
    this.#socket.onmessage = ({ data }) => this.#receive(data);
    this.#socket.onclose = () => this.#fail(new Error('The speech service is no longer available.'));
    this.#ready.promise.catch(() => {}); // the failure is shown when the user tries to listen
  }

  get isLost(): boolean {
    return this.#socket.readyState >= WebSocket.CLOSING;
  }

  async warmup(): Promise<void> {
    // The ready answer also brings the sample rate, which the player needs, so the order is fixed.
    await this.#ready.promise;
    await (this.#player ??= this.#openPlayer());
  }

  /** Resolves when the text was played to the end, or speech was stopped. */
  async play(
    text: string,
    { voice, onSubtitleIndex }: { voice: string; onSubtitleIndex(char: number): void },
  ): Promise<void> {
    const id = ++this.#pieces;
    this.#endPiece();
    await this.warmup();
    // A later play or stop raises the number, so this call knows after its wait that it was
    // replaced, and resolves without speaking.
    if (id !== this.#pieces) return;
    return new Promise((resolve, reject) => {
      const done = (problem?: Error) => (problem ? reject(problem) : resolve());
      this.#piece = { id, marks: [], length: 0, isWhole: false, heard: onSubtitleIndex, done };
      this.#send({ speak: id, text, voice });
    });
  }

  stop(): void {
    this.#pieces++;
    this.#endPiece();
  }

  close(): void {
    // Ends the piece first, so that play resolves; the closing socket would otherwise make it
    // fail.
    this.stop();
    this.#socket.close();
    void this.#context?.close();
  }

  #endPiece(): void {
    const piece = this.#piece;
    this.#piece = null;
    if (!piece) return;
    this.#send({ stop: piece.id });
    void this.#player?.then(({ port }) => port.postMessage({ type: 'stop' }));
    piece.done();
  }

  async #openPlayer(): Promise<AudioWorkletNode> {
    const context = (this.#context = new AudioContext({ sampleRate: this.#sampleRate }));
    await context.audioWorklet.addModule(playerUrl);
    const player = new AudioWorkletNode(context, 'pcm16-player', { numberOfInputs: 0, outputChannelCount: [1] });
    player.port.onmessage = ({ data }) => {
      if (data.type === 'time') this.#heard(data.played);
    };
    player.connect(context.destination);
    return player;
  }

  #heard(played: number): void {
    const piece = this.#piece;
    if (!piece) return;
    // Relies on marks arriving in the order of their samples. With marks at 0, 12000, and 24000,
    // 15000 played samples mean the second.
    const mark = piece.marks.findLast(({ sample }) => sample <= played);
    if (mark) piece.heard(mark.char);
    if (!piece.isWhole || played < piece.length) return;
    this.#piece = null;
    void this.#player?.then(({ port }) => port.postMessage({ type: 'stop' })); // the player's clock starts over with the next text
    piece.done();
  }

  #receive(data: string | ArrayBuffer): void {
    const piece = this.#piece;
    if (typeof data !== 'string') {
      if (!piece || new DataView(data).getUint32(0, true) !== piece.id) return; // the audio belongs to a text that was stopped
      // The first 4 bytes are the piece's number, the rest 16-bit samples, scaled to between -1
      // and just below 1: 16384 becomes 0.5.
      const samples = Float32Array.from(new Int16Array(data, 4), (sample) => sample / 32768);
      piece.length += samples.length;
      // Compared again, since the text may be stopped before this callback runs.
      void this.#player?.then(({ port }) => piece === this.#piece && port.postMessage({ type: 'chunk', samples }));
      return;
    }
    const answer = JSON.parse(data) as SpeechAnswer;
    if ('ready' in answer) {
      this.#sampleRate = answer.sampleRate;
      this.#ready.resolve();
    } else if (!piece) return;
    else if ('mark' in answer && answer.mark === piece.id) piece.marks.push(answer);
    else if ('failed' in answer && answer.failed === piece.id) this.#fail(new Error(answer.reason));
    else if ('end' in answer && answer.end === piece.id) {
      piece.isWhole = true;
      if (piece.length === 0) this.#heard(0); // nothing to play
    }
  }

  #fail(problem: Error): void {
    // Rejecting changes nothing once #ready has resolved, so a text that fails later doesn't keep
    // the next from being requested.
    this.#ready.reject(problem);
    const piece = this.#piece;
    this.#piece = null;
    piece?.done(problem);
  }

  #send(request: SpeechRequest): void {
    // Anything sent before the socket opens or after it closes is dropped; send would throw while
    // it is connecting.
    if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(request));
  }
}
