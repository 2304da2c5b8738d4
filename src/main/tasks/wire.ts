/** What the main process and the program that runs a task say to each other: JSON objects, told apart by `t`. */

export type ToTask =
  | { t: 'call'; id: string; method: string; payload?: unknown }
  | { t: 'native:res'; id: string; ok: true; result?: unknown }
  | { t: 'native:res'; id: string; ok: false; error: string }
  | { t: 'native:evt'; event: string; data?: unknown };

export type FromTask =
  /** The first message over a socket. The token proves that it comes from the task. */
  | { t: 'hello'; token: string }
  | { t: 'ready' }
  | { t: 'reply'; id: string; ok: true; result?: unknown }
  | { t: 'reply'; id: string; ok: false; error: string }
  | { t: 'event'; event: string; data?: unknown }
  | { t: 'snapshot'; snapshot: unknown }
  | { t: 'perf'; cpuPressure: number; heapUsedMb?: number | null; heapTotalMb?: number | null }
  | { t: 'native'; id: string; channel: string; payload?: unknown }
  /** The task subscribes to this event or unsubscribes. */
  | { t: 'native:follow'; event: string; on: boolean };

/** Calls `hear` with each complete line that contains an object. Skips everything else. */
export function readLines<Message>(hear: (message: Message) => void): (chunk: string) => void {
  let parts: string[] = [];
  return (chunk) => {
    const lines = chunk.split('\n');
    parts.push(lines.shift()!);
    for (const next of lines) {
      const line = parts.join('');
      parts = [next];
      if (!line.trim()) continue;
      let message: unknown;
      try {
        message = JSON.parse(line);
      } catch {
        continue;
      }
      if (typeof message === 'object' && message !== null) hear(message as Message);
    }
  };
}
