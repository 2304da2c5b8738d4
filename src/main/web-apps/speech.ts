/** A voice for web apps: that of the operating system, for one text at a time. */
import { type Child, type ChildOptions, startChild } from '../base/children.ts';

export type SpeechState = 'loading' | 'playing' | 'finished' | 'paused' | 'idle';
/** A program that speaks. It gets the text by `input`, or after a marker that ends the options, so that text is never read as an option. */
type Speaker = {
  command: string;
  args: string[];
  input?: string;
  /** The command that silences the service that speaks for the program. */
  hush?: string[];
};

const WINDOWS_SCRIPT =
  'Add-Type -AssemblyName System.Speech; $s=New-Object System.Speech.Synthesis.SpeechSynthesizer; $s.Speak([Console]::In.ReadToEnd())';

/** The programs that can speak on this system, in the order to try them. */
export function speakersFor(platform: NodeJS.Platform, text: string, voice: string): Speaker[] {
  if (platform === 'darwin')
    return [{ command: 'say', args: [...(voice ? ['-v', voice] : []), '-f', '-'], input: text }];
  if (platform === 'win32')
    return [{ command: 'powershell', args: ['-NoProfile', '-Command', WINDOWS_SCRIPT], input: text }];
  return [
    { command: 'spd-say', args: ['-w', '--', text], hush: ['--stop'] },
    { command: 'espeak-ng', args: ['--stdin'], input: text },
    { command: 'espeak', args: ['--stdin'], input: text },
  ];
}

export class Speech {
  readonly #tell: (state: SpeechState) => void;
  readonly #env: ChildOptions['env'];
  #current: { child: Child; speaker: Speaker } | null = null;

  constructor(tell: (state: SpeechState) => void, { env }: { env?: ChildOptions['env'] } = {}) {
    this.#tell = tell;
    this.#env = env;
  }

  start(text: string, voice: string): void {
    this.#silence();
    this.#tell('loading');
    this.#say(speakersFor(process.platform, text, voice));
  }

  /** Uses the first program that works: a program may be installed without the service behind it. */
  #say([speaker, ...others]: Speaker[], isTold = false): void {
    if (!speaker) return this.#tell('idle');
    const { command, args, input } = speaker;
    const child = startChild(command, args, {
      label: 'speech',
      env: this.#env,
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    if (child.pid === null) return this.#say(others, isTold); // the program is not installed
    child.stdin?.end(input);
    const mine = { child, speaker };
    this.#current = mine;
    if (!isTold) this.#tell('playing');
    void child.exited.then(({ code }) => {
      if (this.#current !== mine) return;
      this.#current = null;
      if (code === 0) this.#tell('finished');
      else this.#say(others, true);
    });
  }

  /** Ends the speech. The programs can't continue from where they stopped, so resuming does nothing. */
  pause(): void {
    if (this.#silence()) this.#tell('paused');
  }

  stop(): void {
    this.#silence();
    this.#tell('idle');
  }

  #silence(): boolean {
    const current = this.#current;
    this.#current = null;
    if (!current) return false;
    const { child, speaker } = current;
    child.kill();
    if (speaker.hush) startChild(speaker.command, speaker.hush, { label: 'speech', env: this.#env, stdio: 'ignore' });
    return true;
  }
}
