/** Cameras, microphones and speakers, as the pages of the user's own apps see and use them. */
import type { Committed, Contents } from '../../platform/index.ts';
import { perShell, tell } from '../shell/index.ts';

type Device = { kind: string; deviceId: string; label: string };
/** `recorded`: the document has used a camera or microphone, as in a call that is now muted. */
type Use = {
  video: boolean;
  audio: boolean;
  speaker: boolean;
  connected: boolean;
  recorded: boolean;
  names: string[];
};

const NOTHING: Use = { video: false, audio: false, speaker: false, connected: false, recorded: false, names: [] };

export const inUse = perShell(() => new InUse());

class InUse {
  #devices: Device[] = [];
  readonly #uses = new Map<Contents, Use>();

  setDevices(devices: Device[]): void {
    this.#devices = devices;
  }

  set(page: Contents, use: Partial<Use>): void {
    if (!this.#uses.has(page)) {
      const ends = [page.on('destroyed', () => gone()), page.on('committed', (to) => isNew(to) && gone())];
      const gone = () => {
        for (const end of ends) end();
        const wasHeard = this.#isHeard(page);
        this.#uses.delete(page);
        if (wasHeard) this.#tellCalls(page);
      };
    }
    const wasHeard = this.#isHeard(page);
    const next = { ...NOTHING, ...this.#uses.get(page), ...use };
    if (!next.recorded && (next.video || next.audio)) {
      next.recorded = true;
      page.noteWork(); // the page may hold the only copy of a take long after the recording has ended
    }
    this.#uses.set(page, next);
    if (this.#isHeard(page) !== wasHeard) this.#tellCalls(page);
  }

  /** Many pages that never record connect to others too, for example to share the load of a video. */
  #isHeard(page: Contents): boolean {
    return this.isLive(page) && this.#uses.get(page)!.recorded;
  }

  #tellCalls({ window }: Contents): void {
    if (!window) return;
    const calls = [...this.#uses.keys()].filter((page) => page.window === window && this.#isHeard(page));
    void tell(
      window,
      'vantle:calls',
      calls.map(({ id }) => id),
    );
  }

  /** Whether the page is recording or in a call. */
  isLive(page: Contents): boolean {
    const { video, audio, connected } = this.#uses.get(page) ?? NOTHING;
    return video || audio || connected;
  }

  /** `names` are those of the cameras and microphones in use. */
  told(): { devices: Device[]; inUse: Omit<Use, 'connected' | 'recorded' | 'names'>; names: string[] } {
    const uses = [...this.#uses.values()];
    const some = (kind: 'video' | 'audio' | 'speaker') => uses.some((use) => use[kind]);
    return {
      devices: this.#devices,
      inUse: { video: some('video'), audio: some('audio'), speaker: some('speaker') },
      names: [...new Set(uses.flatMap(({ names }) => names))],
    };
  }
}

const isNew = ({ mainFrame, sameDocument }: Committed): boolean => mainFrame && !sameDocument;
