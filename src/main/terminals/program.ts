/** A program behind a text screen. It never writes faster than the screen can show, so keys are always answered at once. */
import { accessSync, constants, existsSync, readFileSync, statSync } from 'node:fs';
import { basename, delimiter, isAbsolute, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { TerminalSize } from '../../windows/terminal/contract.ts';
import { runningPrograms } from '../base/process-table.ts';
import { reaper } from '../base/reaper.ts';
import { endTerminalWithUs } from '../base/watchdog.ts';
import type { ConfinedProgram } from '../sandbox/index.ts';

export type ProgramOptions = {
  label: string;
  command: string;
  args: readonly string[];
  cwd: string;
  env: Readonly<Record<string, string>>;
  size: TerminalSize;
  /** For a program that runs under another account: how to start and end it. */
  confined?: ConfinedProgram | null;
  hear(text: string): void;
};

export type Program = {
  /** Its exit code, or 128 plus the number of the signal that ended it, as in shells. */
  readonly exited: Promise<number>;
  write(input: string | Buffer): void;
  resize(size: TerminalSize): void;
  /** Call this when the screen has shown this many more characters of the output. */
  shown(characters: number): void;
  /** Call this when the screen was reset and won't show any earlier output. */
  forget(): void;
  /** Ends the program as if its terminal was closed. Programs meant to survive that, as with "nohup", keep running. */
  hangUp(): Promise<void>;
  /** The name of a program that runs in it, apart from its shell; "" if there is none. */
  job(): Promise<string>;
};

/** The program is paused when more characters than this have not been shown yet. */
const AHEAD_CHARACTERS = 400_000;
const GRACE_MS = 1000;
const LOOK_MS = 50;

export async function startProgram({
  label,
  command,
  args,
  cwd,
  env,
  size,
  confined = null,
  hear,
}: ProgramOptions): Promise<Program | Missing> {
  const missing = whatIsMissing(command, cwd, env.PATH ?? '');
  if (missing) {
    confined?.ended();
    return missing;
  }
  const { spawn } = await import('@lydell/node-pty');
  const [program = command, ...rest] = confined?.argv ?? [command, ...args];
  const child = spawn(program, rest, {
    name: 'xterm-256color',
    cols: size.columns,
    rows: size.rows,
    cwd,
    env: confined?.env ?? { ...env, COLORTERM: 'truecolor' },
  });
  const { pid } = child;
  const exited = Promise.withResolvers<number>();
  let [unshown, heard, held]: [number, string, NodeJS.Timeout | null] = [0, '', null];

  /** Sends all output of one event loop turn as a single message. */
  const pass = () => {
    if (!heard) return;
    unshown += heard.length;
    hear(heard);
    heard = '';
    if (unshown > AHEAD_CHARACTERS) hold();
  };
  const hold = () => {
    if (held) return;
    child.pause();
    // Checks whether the program has exited while paused, because its last output would otherwise be cut off.
    held = setInterval(() => !isAlive(pid) && goOn(), LOOK_MS);
  };
  const goOn = () => {
    if (!held) return;
    clearInterval(held);
    held = null;
    child.resume();
  };
  child.onData((text) => {
    if (!heard) setImmediate(pass);
    heard += text;
  });
  const hangUp = async () => {
    goOn();
    if (confined) {
      await confined.kill(pid, 'SIGHUP');
      await Promise.race([exited.promise, delay(GRACE_MS, null, { ref: false })]);
      if (isAlive(pid)) await confined.kill(pid, 'SIGKILL');
      return;
    }
    child.kill('SIGHUP');
    await Promise.race([exited.promise, delay(GRACE_MS, null, { ref: false })]);
    if (!isAlive(pid)) return;
    // A shell that ignores the signal has not forwarded it to its jobs, so they are ended here.
    for (const one of await runningPrograms())
      if (one.session === pid && (one.pid === pid || !ignoresHangUp(one.pid))) end(one.pid);
  };
  const unregister = reaper.register({ label, pid, detached: true, kill: () => void hangUp() });
  const unwatch = endTerminalWithUs(pid);
  child.onExit(({ exitCode, signal }) => {
    goOn();
    pass();
    unregister();
    unwatch();
    confined?.ended();
    exited.resolve(signal ? 128 + signal : exitCode);
  });

  return {
    exited: exited.promise,
    write: (input) => child.write(input as string), // also accepts bytes, although its types don't say so
    resize({ columns, rows }) {
      try {
        child.resize(columns, rows);
      } catch {
        /* the program has ended */
      }
    },
    shown(characters) {
      unshown -= characters;
      if (unshown < AHEAD_CHARACTERS / 2) goOn();
    },
    forget() {
      unshown = 0;
      goOn();
    },
    hangUp,
    async job() {
      const front = basename(child.process);
      if (![command, program].some((own) => basename(own) === front)) return front;
      if (confined) return ''; // it has its own helpers
      const running = await runningPrograms();
      const behind = running.find((one) => one.session === pid && one.pid !== pid && !ignoresHangUp(one.pid));
      return behind ? nameOf(behind.pid) : '';
    },
  };
}

/** Why a program can't be started: a sentence, and the exit code that shells use for it. */
export type Missing = { reason: string; code: number };
export const isMissing = (started: Program | Missing): started is Missing => 'reason' in started;

function whatIsMissing(command: string, cwd: string, path: string): Missing | null {
  if (!statSync(cwd, { throwIfNoEntry: false })?.isDirectory())
    return { reason: `The folder "${cwd}" does not exist.`, code: 1 };
  const isPath = isAbsolute(command) || command.includes('/');
  const places = isPath
    ? [resolve(cwd, command)]
    : path.split(delimiter).map((folder) => join(resolve(cwd, folder), command));
  if (places.some(isProgram)) return null;
  return places.some((file) => existsSync(file)) && isPath
    ? { reason: `"${command}" is not a program.`, code: 126 }
    : { reason: `The program "${command}" was not found on this computer.`, code: 127 };
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'; // the program runs under another account
  }
}

function end(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    /* the program has gone already */
  }
}

function nameOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/comm`, 'utf8').trim();
  } catch {
    return ''; // it has just ended
  }
}

function ignoresHangUp(pid: number): boolean {
  try {
    const ignored = /^SigIgn:\s*([0-9a-f]+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? '0';
    return (Number.parseInt(ignored.slice(-1), 16) & 1) === 1; // SIGHUP is the first signal
  } catch {
    return false;
  }
}
