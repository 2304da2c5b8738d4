/** Cameras, microphones and speakers, as the pages of the user's own apps see and use them. */
import type { Committed, Contents } from '../../platform/index.ts';
import { perShell } from '../shell/index.ts';

type Device = { kind: string; deviceId: string; label: string };
type Use = { video: boolean; audio: boolean; speaker: boolean; connected: boolean; names: string[] };

const NOTHING: Use = { video: false, audio: false, speaker: false, connected: false, names: [] };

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
        this.#uses.delete(page);
      };
    }
    this.#uses.set(page, { ...NOTHING, ...this.#uses.get(page), ...use });
  }

  /** Whether the page is recording or in a call. */
  isLive(page: Contents): boolean {
    const { video, audio, connected } = this.#uses.get(page) ?? NOTHING;
    return video || audio || connected;
  }

  /** `names` are those of the cameras and microphones in use. */
  told(): { devices: Device[]; inUse: Omit<Use, 'connected' | 'names'>; names: string[] } {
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
