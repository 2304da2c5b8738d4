/** Runs the commands of the console on one computer, and knows them for as long as it runs. */
import { type ChildProcess, spawn } from 'node:child_process';
import { homedir } from 'node:os';

/** `code` is null while the command is running, then its exit code or signal. */
type Run = { id: string; command: string; text: string; code: number | string | null };

const MOST = 20;
const KEPT = 4000;
const runs: Run[] = [];
const children = new Map<string, ChildProcess>();

function tell(run: Run): void {
  quibTask.setSnapshot(runs);
  quibTask.emit('run', run);
}

defineTask({
  onCall: {
    run(command) {
      const run: Run = { id: crypto.randomUUID(), command: String(command), text: '', code: null };
      runs.push(run);
      runs.splice(0, runs.length - MOST);
      const child = spawn('bash', ['-c', run.command], { cwd: homedir(), stdio: ['ignore', 'pipe', 'pipe'] });
      children.set(run.id, child);
      let timer: ReturnType<typeof setTimeout> | null = null;
      const hear = (text: string) => {
        run.text = (run.text + text).slice(-KEPT);
        timer ??= setTimeout(() => {
          timer = null;
          tell(run);
        }, 100);
      };
      for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', hear);
      child.on('error', ({ message }) => hear(message));
      child.on('close', (code, signal) => {
        if (timer) clearTimeout(timer);
        children.delete(run.id);
        run.code = code ?? signal ?? 'error';
        tell(run);
      });
      tell(run);
    },
    stop: (id) => void children.get(id)?.kill(),
  },
});
