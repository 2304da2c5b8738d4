/** How busy a process is with everything that it has started, by the system's own list. */

export type CpuRow = { pid: number; ppid: number; cpu: number };

/** Parses the output of "ps -Ao pid=,ppid=,%cpu=". */
export function parsePsCpu(text: string): CpuRow[] {
  return text.split('\n').flatMap((line) => {
    const [, pid, ppid, cpu] = /^(\d+)\s+(\d+)\s+([\d.]+)$/.exec(line.trim()) ?? [];
    return cpu === undefined ? [] : [{ pid: Number(pid), ppid: Number(ppid), cpu: Number(cpu) }];
  });
}

/** How busy a process and all its descendants are. More than 100 if they use several processors. */
export function treeCpuPercent(rows: readonly CpuRow[], root: number): number {
  const cpu = new Map(rows.map((row) => [row.pid, row.cpu]));
  const seen = new Set<number>();
  const open = [root];
  for (let pid = open.pop(); pid !== undefined; pid = open.pop()) {
    if (seen.has(pid)) continue;
    seen.add(pid);
    for (const row of rows) if (row.ppid === pid) open.push(row.pid);
  }
  const sum = [...seen].reduce((total, pid) => total + (cpu.get(pid) ?? 0), 0);
  return Math.round(sum * 10) / 10;
}
