/**
 * Talks to a server that runs as a program on this computer, with one message per line. The program ends together with everything that
 * it has started.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { type JSONRPCMessage, JSONRPCMessageSchema } from '@modelcontextprotocol/sdk/types.js';
import { type Child, startChild } from '../base/children.ts';
import type { ConfinedProgram } from '../sandbox/index.ts';
import { fairly } from './fairly.ts';

export type ProgramOptions = {
  name: string;
  command: string;
  args: readonly string[];
  cwd?: string | undefined;
  env: Readonly<Record<string, string>>;
  /** Starts the server's program under another account. */
  confined?: ConfinedProgram | null;
};

const LONGEST_LINE = 64 * 1024 * 1024;
/**
 * Give up on a program after this many lines that are not messages. Many servers print something else now and then; this one does nothing
 * else.
 */
const MOST_RUBBISH = 10_000;
/** How long the program has to exit on its own, and how long its last output may take. */
const PATIENCE_MS = 1000;

export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #options: ProgramOptions;
  #child: Child | null = null;
  #isClosed = false;
  /** The end of the program's error output, where programs say why they fail. */
  #complaint = '';

  constructor(options: ProgramOptions) {
    this.#options = options;
  }

  /** The last line of the program's error output, which usually says why it exited; "" if there is none. */
  get lastWords(): string {
    return this.#complaint.trim().split('\n').at(-1)?.trim().slice(0, 300) ?? '';
  }

  async start(): Promise<void> {
    const { name, command, args, cwd, env, confined } = this.#options;
    const [program = command, ...given] = confined?.argv ?? [command, ...args];
    const child = startChild(program, given, {
      label: `mcp:${name}`,
      env: confined?.env ?? env,
      replaceEnv: true,
      killCmd: confined?.killCmd,
      marked: true,
      ...(cwd && { cwd }),
    });
    if (confined) void child.ended.then(confined.ended);
    this.#child = child;
    if (child.pid === null) {
      const { error } = await child.exited;
      this.#isClosed = true;
      const isMissing = (error as NodeJS.ErrnoException | undefined)?.code === 'ENOENT';
      throw isMissing ? new Error(`"${command}" is not installed on this computer`) : error;
    }
    const heard = this.#listen(child).catch((error: Error) => this.onerror?.(error));
    void this.#overhear(child).catch(() => {});
    void Promise.race([heard, child.exited.then(() => Promise.race([heard, delay(PATIENCE_MS)]))]).then(() =>
      this.close(),
    );
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (this.#isClosed || !this.#child?.stdin) throw new Error('The server has stopped');
    this.#child.stdin.write(`${JSON.stringify(message)}\n`);
  }

  async close(): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.onclose?.();
    const child = this.#child;
    if (!child) return;
    child.stdin?.end();
    await Promise.race([child.exited, delay(PATIENCE_MS)]);
    await child.end();
  }

  async #listen({ stdout }: Child): Promise<void> {
    let pieces: Buffer[] = [];
    let length = 0;
    let rubbish = 0;
    for await (const chunk of fairly(stdout!)) {
      if (this.#isClosed) return;
      let from = 0;
      for (let end = chunk.indexOf(10); end >= 0; end = chunk.indexOf(10, from)) {
        const line = Buffer.concat([...pieces, chunk.subarray(from, end)]).toString();
        [pieces, length, from] = [[], 0, end + 1];
        if (!line.trim()) continue;
        const message = read(line);
        rubbish = message ? 0 : rubbish + 1;
        if (rubbish > MOST_RUBBISH) throw new Error('The server sent something other than messages');
        if (message) this.onmessage?.(message);
      }
      pieces.push(chunk.subarray(from));
      length += chunk.length - from;
      if (length > LONGEST_LINE) throw new Error('The server sent an endless message');
    }
  }

  async #overhear({ stderr }: Child): Promise<void> {
    for await (const chunk of fairly(stderr!)) this.#complaint = (this.#complaint + chunk.toString()).slice(-2000);
  }
}

function read(line: string): JSONRPCMessage | null {
  if (!line.trimStart().startsWith('{')) return null;
  try {
    return JSONRPCMessageSchema.parse(JSON.parse(line));
  } catch {
    return null;
  }
}
