/**
 * Ends our child processes if we are killed and can no longer do it ourselves. One small process knows them all. It notices our death
 * because its input ends.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';

/** The environment variable that marks a program and all its child processes. */
export const RUN_MARK = 'QUIB_RUN';

/**
 * "g": a separate session with everything in it; "t": the session of a terminal, which the system has just hung up; "p": one process; "m":
 * all processes with a mark; "a": all processes of an account that only runs our programs. A process has no environment for a moment while
 * it starts another, so marks are searched three times.
 */
const SCRIPT = `
# Kills the processes of a session. With a second argument, those that ignore hangups are spared, except the first one.
end() {
  for stat in /proc/[0-9]*/stat; do
    read -r line < "$stat" || continue
    one=\${stat%/stat}
    one=\${one#/proc/}
    set -- "$1" "$2" \${line##*) }
    [ "$6" = "$1" ] || continue
    [ -n "$2" ] && [ "$one" != "$1" ] && grep -q '^SigIgn:.*[13579bdf]$' "/proc/$one/status" && continue
    kill -KILL "$one"
  done
}
left=
terminals=
marks=
while read -r sign child; do
  rest=
  for one in $left; do [ "$one" = "$child" ] || rest="$rest $one"; done
  left=$rest
  [ "$sign" = + ] && left="$left $child"
done
for child in $left; do
  pid=\${child#?}
  if [ "$child" = "p$pid" ]; then kill -KILL "$pid"; continue; fi
  if [ "$child" = "m$pid" ]; then marks="$marks $pid"; continue; fi
  if [ "$child" = "t$pid" ]; then terminals="$terminals $pid"; continue; fi
  if [ "$child" = "a$pid" ]; then sudo -n -u "$pid" /bin/kill -KILL -- -1; continue; fi
  end "$pid"
  kill -KILL -- "-$pid"
done 2>/dev/null
[ -z "$terminals" ] || {
  sleep 1
  for pid in $terminals; do
    kill -0 "$pid" || continue
    end "$pid" gently
    kill -KILL "$pid"
  done
} 2>/dev/null &
[ -z "$marks" ] || for look in 1 2 3; do
  for mark in $marks; do kill -KILL $(grep -lzxF "${RUN_MARK}=$mark" /proc/[0-9]*/environ | cut -d/ -f3); done
  sleep 1
done 2>/dev/null
`;

/** The script for Windows, which has no such shell. */
const WINDOWS_SCRIPT = `
const left = new Set();
const { spawnSync } = require('node:child_process');
require('node:readline').createInterface(process.stdin)
  .on('line', (line) => line[0] === '+' ? left.add(line.slice(3)) : left.delete(line.slice(3)))
  .on('close', () => { for (const pid of left) spawnSync('taskkill', ['/pid', pid, '/T', '/F']); });
`;

const watched = new Set<string>();
let watchdog: ChildProcess | null = null;

/** Kills the child if we die. Call the result when nothing of the child is left. `detached`: it leads its own session. */
export const startParentDeathWatchdog = ({
  childPid,
  detached,
}: {
  childPid: number;
  detached: boolean;
}): (() => void) => watch(`${detached ? 'g' : 'p'}${childPid}`);

/** If we die, ends a terminal's program that ignores the hangup, along with its jobs. Jobs meant to survive, as with "nohup", do. */
export const endTerminalWithUs = (pid: number): (() => void) => watch(`t${pid}`);

/** If we die, kills every program with this mark in its environment, even outside its session. */
export const endMarkedWithUs = (mark: string): (() => void) => watch(`m${mark}`);

/** For programs under another account, which we may not kill ourselves: whatever is left of them is killed when we end, however we end. */
export function endAccountWithUs(account: string): void {
  const child = `a${account}`;
  if (!watched.has(child)) watch(child);
}

function watch(child: string): () => void {
  watched.add(child);
  if (watchdog) write(`+ ${child}`);
  else start();
  return () => {
    if (watched.delete(child)) write(`- ${child}`);
  };
}

function start(): void {
  const isWindows = process.platform === 'win32';
  const started = spawn(
    isWindows ? process.execPath : '/bin/sh',
    isWindows ? ['-e', WINDOWS_SCRIPT] : ['-c', SCRIPT, 'quib-vantle-watchdog'],
    { detached: true, stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true },
  );
  watchdog = started;
  const gone = () => {
    if (watchdog === started) watchdog = null; // the next child starts a new one for all
  };
  started.on('error', gone).on('exit', gone); // children are still ended on a normal quit
  started.stdin.on('error', () => {});
  started.unref();
  (started.stdin as Socket).unref();
  for (const child of watched) write(`+ ${child}`);
}

const write = (line: string): void => void watchdog?.stdin?.write(`${line}\n`);
