/** Processor and memory use for each tab, from what the engine's processes use. */
import type { ProcessMetric } from '../../platform/index.ts';
import type { Metrics, ViewMetrics } from '../../shared/records.ts';

export type MetricsView = { tabId: string; pid: number | null; live: boolean };

export function mergeMetrics(processes: ProcessMetric[], views: MetricsView[]): Metrics {
  const byPid = new Map(processes.map((one) => [one.pid, one]));
  const users = new Map<number, number>();
  for (const { pid, live } of views) if (live && pid) users.set(pid, (users.get(pid) ?? 0) + 1);

  const rows = views.map(({ tabId, pid, live }): ViewMetrics => {
    const used = live && pid ? byPid.get(pid) : undefined;
    return {
      tabId,
      pid,
      cpu: used?.cpu ?? 0,
      memMb: megabytes(used?.memoryKb ?? 0),
      shared: live && !!pid && users.get(pid)! > 1,
    };
  });
  const live = rows.filter((_, index) => views[index]!.live && views[index]!.pid);
  const counted = [...new Map(live.map((row) => [row.pid, row])).values()]; // count a process shared by several tabs only once
  const gpu = processes.filter(({ type }) => type === 'GPU');
  return {
    views: rows,
    totals: {
      cpu: tenth(sum(counted, ({ cpu }) => cpu)),
      memMb: sum(counted, ({ memMb }) => memMb),
      gpuCpu: tenth(sum(gpu, ({ cpu }) => cpu)),
      gpuMemMb: megabytes(sum(gpu, ({ memoryKb }) => memoryKb)),
      live: live.length,
    },
  };
}

const megabytes = (kilobytes: number) => Math.round(kilobytes / 1024);
const tenth = (value: number) => Math.round(value * 10) / 10;
const sum = <T>(list: T[], pick: (item: T) => number) => list.reduce((total, item) => total + pick(item), 0);
