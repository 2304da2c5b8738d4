/** The programs that run on this machine, as Linux lists them. Other systems tell nothing here. */
import { readdirSync, readFileSync } from 'node:fs';
import { setImmediate as turn } from 'node:timers/promises';
import { RUN_MARK } from './watchdog.ts';

/** `mark` is the `RUN_MARK` that the program was started with; "" for programs without one and for those of other users. */
export type RunningProgram = { pid: number; group: number; session: number; mark: string };

/** Scanning hundreds of processes takes some 10 ms. Yield to keyboard and mouse input after this long. */
const SLICE_MS = 1;

let last: Promise<unknown> = Promise.resolve();
let next: Promise<RunningProgram[]> | null = null;

/** Lists the running programs. Callers that ask before a scan begins share it. Zombie processes are left out. */
export function runningPrograms(): Promise<RunningProgram[]> {
  if (!next) {
    next = last.then(() => {
      next = null;
      return look();
    });
    last = next;
  }
  return next;
}

async function look(): Promise<RunningProgram[]> {
  const found: RunningProgram[] = [];
  if (process.platform !== 'linux') return found;
  let since = performance.now();
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue;
    const stat = read(`/proc/${name}/stat`);
    const [state, , group, session] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    if (stat && !/[ZX]/.test(state!))
      found.push({ pid: Number(name), group: Number(group), session: Number(session), mark: markOf(name) });
    if (performance.now() - since < SLICE_MS) continue;
    await turn();
    since = performance.now();
  }
  return found;
}

function markOf(pid: string): string {
  const all = `\0${read(`/proc/${pid}/environ`)}`;
  const start = all.indexOf(`\0${RUN_MARK}=`);
  return start < 0 ? '' : all.slice(start + RUN_MARK.length + 2, all.indexOf('\0', start + 1));
}

/** The file's content, or "" if its program has exited or belongs to another user. */
function read(file: string): string {
  try {
    return readFileSync(file, 'latin1');
  } catch {
    return '';
  }
}
