/**
 * The connection on which the service delivers an account's push messages. It is reopened for as long as it is needed, and there is
 * never more than one.
 */
import type { WebSocket } from 'ws';
import type { PushFrame, PushReceipt } from '../../shared/push.ts';
import { agentFor } from '../base/http.ts';

const AGAIN_MS = 3000;
/** A connection that is silent for twice this long is dead, as after the machine slept. */
const BEAT_MS = 30_000;
/** The close code that the service sends when the token is invalid or has expired. */
const NOT_SIGNED_IN = 4401;
/** How many message ids are remembered: the service resends messages until it gets a receipt. */
const REMEMBERED = 500;

export class PushStream {
  readonly #url: string;
  readonly #heard: (frame: PushFrame) => void;
  readonly #known: string[] = [];
  #token = '';
  #line: WebSocket | null = null;
  #again: NodeJS.Timeout | undefined;

  constructor(url: string, heard: (frame: PushFrame) => void) {
    this.#url = url;
    this.#heard = heard;
  }

  get isOpen(): boolean {
    return this.#token !== '';
  }

  /** Connects. A different token replaces the old connection. */
  open(token: string): void {
    if (token === this.#token) return;
    this.stop();
    this.#token = token;
    if (token) void this.#connect(token);
  }

  stop(): void {
    this.#token = '';
    clearTimeout(this.#again);
    this.#line?.terminate();
    this.#line = null;
  }

  async #connect(token: string): Promise<void> {
    const { WebSocket } = await import('ws');
    if (token !== this.#token || this.#line) return;
    const url = new URL(this.#url);
    url.searchParams.set('token', token);
    const line = new WebSocket(url, {
      handshakeTimeout: BEAT_MS,
      ...(url.protocol === 'wss:' && { agent: agentFor(url.hostname) }),
    });
    this.#line = line;
    let isAlive = true;
    const beat = setInterval(() => {
      if (!isAlive) return line.terminate();
      isAlive = false;
      if (line.readyState === line.OPEN) line.ping();
    }, BEAT_MS).unref();
    line.on('pong', () => (isAlive = true));
    line.on('message', (data, isBinary) => {
      isAlive = true;
      if (line === this.#line && !isBinary) this.#take(line, String(data));
    });
    line.on('error', () => line.terminate()); // "close" follows
    line.on('close', (code) => {
      clearInterval(beat);
      if (line !== this.#line) return;
      this.#line = null;
      if (code === NOT_SIGNED_IN) return this.stop();
      this.#again = setTimeout(() => void this.#connect(token), AGAIN_MS).unref();
    });
  }

  #take(line: WebSocket, text: string): void {
    if (!text) return;
    try {
      const frame = JSON.parse(text) as PushFrame;
      const { id } = frame;
      if (id && this.#known.includes(id)) return confirm(id);
      this.#heard(frame);
      if (!id) return;
      this.#known.push(id);
      if (this.#known.length > REMEMBERED) this.#known.shift();
      confirm(id);
    } catch (error) {
      console.error('[push] malformed frame:', (error as Error).message);
    }

    function confirm(id: string) {
      line.send(JSON.stringify({ got: id } satisfies PushReceipt));
    }
  }
}
