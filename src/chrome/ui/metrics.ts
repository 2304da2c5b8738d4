import { useEffect, useState } from 'react';
import { host } from '#host';
import type { Metrics, ViewMetrics } from '../../shared/records.ts';
import { contentIdsRef } from '../state/refs.ts';

const POLL_MS = 1500;

export type Load = { cpu: number; memMb: number };

/** What each page in the window uses, read while it is shown. */
export function useMetrics(open: boolean): Metrics | null {
  const [metrics, setMetrics] = useState<Metrics | null>(null);
  useEffect(() => {
    if (!open) {
      setMetrics(null);
      return;
    }
    let shown = true;
    const read = () =>
      host.desktop?.ask('read-metrics', { views: contentIdsRef.current() }).then((answer) => {
        if (shown && answer) setMetrics(answer);
      });
    void read();
    const timer = setInterval(read, POLL_MS);
    return () => {
      shown = false;
      clearInterval(timer);
    };
  }, [open]);
  return metrics;
}

/** What each app uses. A process that serves several pages of one app counts only once. */
export function metricsByApp(
  views: ViewMetrics[],
  appOfTab: (tabId: string) => string | null | undefined,
): Map<string, Load> {
  const sums = new Map<string, Load>();
  const counted = new Set<string>();
  for (const view of views) {
    const app = appOfTab(view.tabId);
    if (!app) continue;
    const key = `${app}:${view.pid ?? 'none'}`;
    if (view.shared && view.pid !== null && counted.has(key)) continue;
    counted.add(key);
    const sum = sums.get(app) ?? { cpu: 0, memMb: 0 };
    sums.set(app, { cpu: sum.cpu + view.cpu, memMb: sum.memMb + view.memMb });
  }
  for (const [app, sum] of sums) sums.set(app, { ...sum, cpu: Math.round(sum.cpu * 10) / 10 });
  return sums;
}

export const loadText = ({ cpu, memMb }: Load, digits = 1): string => `${cpu.toFixed(digits)}% CPU · ${memMb} MB`;
