/**
 * What a page sends over its WebSockets, as many editors do with every few letters. The element that shows the page hears only of ordinary
 * requests. A message counts once the server has sent anything after it: until then, it may still be on its way.
 */
import { sharedTime } from '../../shared/press-time.ts';
import type { Fields } from './connection.ts';

export type SocketText = { at: number; text: string };

/** In characters. Only what users have typed matters, and that is sent soon. */
const LONGEST = 20_000;
const MOST_WAITING = 100;
const TEXT = 1;
/** A longer delay means that the clocks differ after all. */
const LATEST_MS = 10_000;

export class SocketTexts {
  readonly #tell: (sent: SocketText) => void;
  readonly #waiting = new Map<string, SocketText[]>();

  constructor(tell: (sent: SocketText) => void) {
    this.#tell = tell;
  }

  heard(method: string, { requestId, response, timestamp }: Fields): void {
    const waiting = this.#waiting.get(requestId) ?? [];
    if (method === 'Network.webSocketFrameSent') {
      const { opcode, payloadData } = response as { opcode: number; payloadData: string };
      if (payloadData.length > LONGEST) return;
      const text = opcode === TEXT ? payloadData : Buffer.from(payloadData, 'base64').toString();
      const late = Number(process.hrtime.bigint()) / 1e6 - timestamp * 1000; // the engine reads the same clock
      const at = sharedTime() - (late > 0 && late < LATEST_MS ? late : 0);
      this.#waiting.set(requestId, [...waiting.slice(1 - MOST_WAITING), { at, text }]);
    } else if (method === 'Network.webSocketFrameReceived') {
      this.#waiting.delete(requestId);
      for (const sent of waiting) this.#tell(sent);
    } else if (method === 'Network.webSocketClosed') this.#waiting.delete(requestId);
  }
}
