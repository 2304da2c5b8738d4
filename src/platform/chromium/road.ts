/**
 * Everything that is sent to one document, in order: over the engine's own connection as long as it is little, and over a socket once it
 * is a lot. The engine would take seconds for megabytes, and deliver nothing else in the meantime.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { LONG_TEXT } from '../../shared/host-wire.ts';
import { Lane } from '../../shared/lane.ts';
import { pack } from '../../shared/long-texts.ts';
import type { LaneServer } from './lane-server.ts';

export type Roads = {
  lanes: LaneServer;
  /** The script that opens the socket on the document's side. */
  script: string;
  /** Sites of the user's own apps. Others need no socket, and the engine allows 255 at once. */
  areFor(origin: string): boolean;
};

type Ends = {
  origin: string;
  gone: AbortSignal;
  /** Resolves to whether the document has received it. */
  narrow(text: string): Promise<boolean>;
  /** Tells the document the URL of its socket, or that there is none. Resolves to whether it is open. */
  widen(address: string | null): Promise<boolean>;
  take(text: string): void;
};

/** The socket opens after this many characters in total: many small messages are as much work as one long one. */
const MUCH = 1_000_000;
/** How long the socket may take to open on a busy machine; messages wait for it. */
const OPENING_MS = 10_000;

export class Road {
  readonly #lanes: LaneServer;
  readonly #ends: Ends;
  #lane: Promise<Lane | null> | null = null;
  #said = 0;
  #last: Promise<unknown> = Promise.resolve();

  constructor(lanes: LaneServer, ends: Ends) {
    this.#lanes = lanes;
    this.#ends = ends;
  }

  /** Resolves when the document has received the message, to false if it never will. */
  say(message: unknown): Promise<boolean> {
    return this.#say(pack(message));
  }

  #say(text: string): Promise<boolean> {
    this.#said += text.length;
    if (!this.#lane && text.length < LONG_TEXT && this.#said < MUCH) return this.#sayNarrow(text);
    return this.widen().then(async (lane) => {
      if (!lane) return this.#sayNarrow(text);
      await lane.say(text);
      return !this.#ends.gone.aborted;
    });
  }

  #sayNarrow(text: string): Promise<boolean> {
    const heard = this.#ends.narrow(text);
    this.#last = heard;
    return heard;
  }

  /** Opens the socket. Null if the document can't have one. */
  widen(): Promise<Lane | null> {
    return (this.#lane ??= this.#open());
  }

  async #open(): Promise<Lane | null> {
    const { origin, gone, widen, take } = this.#ends;
    await this.#last;
    const opened = Promise.withResolvers<boolean>();
    const lane = new Lane((text) => invitation.write(text), take);
    const invitation = await this.#lanes.invite(origin, {
      // Everything the document sent over the engine's connection arrives before it reports that the socket is open.
      heard: (text) => void opened.promise.then(() => lane.heard(text)),
      left: () => {
        this.#lane = Promise.resolve(null);
        for (const { text, taken } of lane.rest())
          void (gone.aborted ? Promise.resolve() : this.#sayNarrow(text)).then(taken);
      },
    });
    const end = () => invitation.end();
    gone.addEventListener('abort', end);
    const isOpen = await Promise.race([
      widen(invitation.address).catch(() => false),
      delay(OPENING_MS, false, { ref: false }),
      new Promise<boolean>((resolve) => gone.addEventListener('abort', () => resolve(false))),
    ]);
    opened.resolve(isOpen);
    if (isOpen) return lane;
    end();
    if (!gone.aborted) void widen(null).catch(() => {});
    return null;
  }
}
