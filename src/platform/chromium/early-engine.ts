/**
 * The engine takes longer to start than everything else, so the launcher of an installed copy (launcher.sh) starts it before this
 * process, with the same command as last time. If this process needs a different command, it ends that engine and starts its own.
 */
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { Socket } from 'node:net';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { quoted } from './engine-command.ts';
import { isRunning } from './engine-profile.ts';

export type EngineProcess = {
  pid: number;
  out: Writable;
  incoming: Readable;
  /** Resolves with a short reason when the process has ended. */
  ended: Promise<string>;
  kill(): void;
};

/** The launcher's variable for its process id, and the fixed descriptors of the two pipes. */
const NAME = 'QUIB_ENGINE_PID';
const OUT = 5;
const INCOMING = 6;

/** The engine that was started before us; usually null. */
export function takeEarlyEngine(): EngineProcess | null {
  const pid = Number(process.env[NAME]);
  delete process.env[NAME];
  if (!(pid > 0)) return null;
  const out = new Socket({ fd: OUT, readable: false, writable: true });
  const incoming = new Socket({ fd: INCOMING, readable: true, writable: false });
  const closed = new Promise((resolve) => incoming.once('close', resolve));
  return {
    pid,
    out,
    incoming,
    ended: closed.then(async () => {
      while (isRunning(pid)) await delay(5); // not our child, so we get no exit event
      return 'it closed its pipe';
    }),
    kill() {
      out.destroy();
      incoming.destroy();
      if (isRunning(pid)) process.kill(pid, 'SIGKILL');
    },
  };
}

const noteIn = (profile: string): string => join(profile, 'vantle-start');

/** Exits the script if the user's data was copied: the copy would start the original's engine. The launcher calls the folder "data". */
const guard = (profile: string): string => `[ "$data/engine" = ${quoted(profile)} ] || exit\n`;

/** How the engine was started last time; empty if unknown. */
export function lastStart(profile: string): string {
  try {
    return readFileSync(noteIn(profile), 'utf8').replace(guard(profile), '');
  } catch {
    return '';
  }
}

export function noteStart(profile: string, script: string): void {
  if (lastStart(profile) === script) return;
  try {
    writeFileSync(`${noteIn(profile)}.new`, guard(profile) + script, { mode: 0o600 });
    renameSync(`${noteIn(profile)}.new`, noteIn(profile));
  } catch {
    /* a full disk: the next start is a little slower */
  }
}
