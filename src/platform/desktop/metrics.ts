/** Processor time and memory of every process of the browser. */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import type { ProcessMetric } from '../desktop.ts';

/** The engine's report about its processes; `cpuTime` is in seconds since the process started. */
export type EngineProcess = { pid: number; type: string; cpuTime: number };

/** Several windows ask at once, and the engine measures in hundredths of a second. */
const LEAST_MS = 1000;

type Sample = { at: number; times: Map<number, number> };

export function createMetrics(
  engineProcesses: () => Promise<EngineProcess[]>,
  { now = () => performance.now() } = {},
): () => Promise<ProcessMetric[]> {
  let samples: Sample[] = [];
  return async () => {
    const main = { pid: process.pid, type: 'Main', cpuTime: cpuSeconds() };
    const processes = [main, ...(await engineProcesses().catch(() => []))]; // while the engine restarts, there is only our process
    const at = now();
    const memory = await residentKb(processes.map(({ pid }) => pid));
    const before = samples.findLast((sample) => at - sample.at >= LEAST_MS) ?? samples[0];
    const metrics = processes.map(({ pid, type, cpuTime }) => {
      const earlier = before?.times.get(pid);
      const cpu =
        before && earlier !== undefined && at > before.at
          ? Math.max(0, ((cpuTime - earlier) / ((at - before.at) / 1000)) * 100)
          : 0;
      return { pid, type: /^gpu/i.test(type) ? 'GPU' : type, cpu, memoryKb: memory.get(pid) ?? 0 };
    });
    samples = [
      ...samples.slice(before ? samples.indexOf(before) : 0),
      { at, times: new Map(processes.map(({ pid, cpuTime }) => [pid, cpuTime])) },
    ];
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
