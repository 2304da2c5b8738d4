/** Cameras, microphones and speakers, as the pages of the user's own apps see and use them. */
import type { Committed, Contents } from '../../platform/index.ts';
import { bringToFront, perShell, type Shell, type ShellWindowContext, tell } from '../shell/index.ts';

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

export const inUse = perShell((shell) => new InUse(shell));

class InUse {
  readonly #shell: Shell;
  #devices: Device[] = [];
  readonly #uses = new Map<Contents, Use>();

  constructor(shell: Shell) {
    this.#shell = shell;
  }

  setDevices(devices: Device[]): void {
    this.#devices = devices;
  }

  set(page: Contents, use: Partial<Use>): void {
    if (!this.#uses.has(page)) {
      const ends = [
        page.on('destroyed', () => gone()),
        page.on('committed', (to) => (isNew(to) ? gone() : this.#tellOthers(page))),
      ];
      const gone = () => {
        for (const end of ends) end();
        const wasHeard = this.isHeard(page);
        this.#uses.delete(page);
        if (wasHeard) this.#tellCalls(page);
      };
    }
    const wasHeard = this.isHeard(page);
    const next = { ...NOTHING, ...this.#uses.get(page), ...use };
    if (!next.recorded && (next.video || next.audio)) {
      next.recorded = true;
      page.noteWork(); // the page may hold the only copy of a take long after the recording has ended
    }
    this.#uses.set(page, next);
    if (this.isHeard(page) !== wasHeard) this.#tellCalls(page);
  }

  /** Many pages that never record connect to others too, for example to share the load of a video. */
  isHeard(page: Contents): boolean {
    return this.isLive(page) && this.#uses.get(page)!.recorded;
  }

  #tellCalls(page: Contents): void {
    const { window } = page;
    if (!window) return;
    this.#tellOthers(page);
    const calls = [...this.#uses.keys()].filter((page) => page.window === window && this.isHeard(page));
    void tell(
      window,
      'vantle:calls',
      calls.map(({ id }) => id),
    );
  }

  /** The calls in other windows of the identity that this one belongs to, by address. */
  tellElsewhere({ win, contentSession }: ShellWindowContext): void {
    const others = [...this.#uses.keys()].filter(({ window, session }) => window !== win && session === contentSession);
    void tell(
      win,
      'vantle:calls-elsewhere',
      others.filter((page) => this.isHeard(page)).map(({ url }) => url),
    );
  }

  #tellOthers({ window, session }: Contents): void {
    for (const other of this.#shell.windows.all()) {
      const context = this.#shell.contextOf(other);
      if (other !== window && context?.contentSession === session) this.tellElsewhere(context);
    }
  }

  /** Brings the call at this address to the front, with its window. */
  show({ shell, win, contentSession }: ShellWindowContext, address: string): void {
    const call = [...this.#uses.keys()].find(
      (page) => page.window !== win && page.session === contentSession && page.url === address && this.isHeard(page),
    );
    if (!call?.window) return;
    call.show();
    bringToFront(call.window, shell.env);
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
