/** Processor time and memory of every process of the browser. */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import type { ProcessMetric } from '../desktop.ts';

/** What the engine says about its processes; `cpuTime` is in seconds since the process started. */
export type EngineProcess = { pid: number; type: string; cpuTime: number };

export function createMetrics(
  engineProcesses: () => Promise<EngineProcess[]>,
  { now = () => performance.now() } = {},
): () => Promise<ProcessMetric[]> {
  let last = new Map<number, { cpuTime: number; at: number }>();
  return async () => {
    const main = { pid: process.pid, type: 'Main', cpuTime: cpuSeconds() };
    const processes = [main, ...(await engineProcesses().catch(() => []))]; // while the engine starts again there is only us
    const at = now();
    const memory = await residentKb(processes.map(({ pid }) => pid));
    const next: typeof last = new Map();
    const metrics = processes.map(({ pid, type, cpuTime }) => {
      const before = last.get(pid);
      next.set(pid, { cpuTime, at });
      const cpu =
        before && at > before.at ? Math.max(0, ((cpuTime - before.cpuTime) / ((at - before.at) / 1000)) * 100) : 0;
      return { pid, type: /^gpu/i.test(type) ? 'GPU' : type, cpu, memoryKb: memory.get(pid) ?? 0 };
    });
    last = next;
    return metrics;
  };
}

const cpuSeconds = () => {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1e6;
};

async function residentKb(pids: number[]): Promise<Map<number, number>> {
  if (process.platform === 'linux') {
    const read = async (pid: number) => {
      const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => ''); // ended meanwhile
      return [pid, Number(/^VmRSS:\s+(\d+)/m.exec(status)?.[1] ?? 0)] as const;
    };
    return new Map(await Promise.all(pids.map(read)));
  }
  if (process.platform === 'win32') return new Map();
  const lines = await new Promise<string>((done) => {
    execFile('ps', ['-o', 'pid=,rss=', '-p', pids.join(',')], (_error, output) => done(output));
  });
  return new Map([...lines.matchAll(/(\d+)\s+(\d+)/g)].map(([, pid, kb]) => [Number(pid), Number(kb)]));
}
