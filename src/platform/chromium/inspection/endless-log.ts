/**
 * Ends a script that logs in an endless loop. While a page is inspected, every line passes through this process, and the whole browser
 * would stop.
 */
import type { Fields, Send } from '../connection.ts';

/** After this many lines, the page is asked for an answer, which it can only give between its scripts. */
const MANY = 1000;
/** After this many lines without an answer, the script is ended. */
const ENDLESS = 20_000;

export class EndlessLog {
  readonly #send: Send;
  readonly #ended: () => void;
  #lines = 0;
  /** The pause that comes next: "late" if the script has ended by itself, so that the pause hits another one. */
  #awaits: 'pause' | 'step' | 'late' | null = null;
  /** The engine has yet to answer a request to pause. */
  #asks = false;

  constructor(send: Send, ended: () => void) {
    this.#send = send;
    this.#ended = ended;
    void this.#prepare().catch(() => {}); // the page is gone
  }

  /** Scripts can only be paused with the debugger on. Pages must not be able to pause themselves with it. */
  async #prepare(): Promise<void> {
    const enabled = this.#send('Debugger.enable');
    void this.#send('Debugger.setSkipAllPauses', { skip: true });
    await enabled; // the next command would overtake it
    await this.#send('Debugger.setBreakpointsActive', { active: false });
    await this.#send('Debugger.setSkipAllPauses', { skip: false });
  }

  /**
   * Chromium 156 forgets a request to end a script if it comes while the engine prepares a logged object for us, as it nearly always would.
   * So the script is paused first and ended from its next step. A request to pause may come at such a moment, too: then it waits for the
   * next function call, which an endless loop may never make, and has to be repeated.
   */
  heard(method: string, { reason }: Fields): void {
    if (method === 'Runtime.consoleAPICalled') {
      const answered = () => this.#answered();
      if (++this.#lines === MANY) void this.#send('Runtime.evaluate', { expression: '0' }).then(answered, answered);
      if (this.#lines % ENDLESS !== 0 || this.#asks || this.#awaits === 'late') return;
      this.#awaits = 'pause';
      this.#asks = true;
      const asked = () => {
        this.#asks = false;
      };
      void this.#send('Debugger.pause').then(asked, asked);
    } else if (method !== 'Debugger.paused' || !this.#awaits) {
      return;
    } else if (this.#awaits === 'late') {
      this.#awaits = null;
      void this.#send('Debugger.resume');
    } else if (this.#awaits === 'step' && reason === 'step') {
      this.#awaits = null;
      this.#lines = 0;
      void this.#send('Debugger.resume', { terminateOnResume: true });
      this.#ended();
    } else {
      this.#awaits = 'step';
      void this.#send('Debugger.stepOver');
    }
  }

  #answered(): void {
    if (this.#awaits === 'step') return; // a paused page answers, too
    this.#lines = 0;
    if (this.#awaits === 'pause') this.#awaits = 'late';
  }
}
