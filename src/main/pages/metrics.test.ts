import { expect, test } from 'vitest';
import { mergeMetrics } from './metrics.ts';

test('tabs that share a process show the same usage, which counts once', () => {
  const processes = [
    { pid: 7, type: 'Tab', cpu: 1.26, memoryKb: 10_240 },
    { pid: 9, type: 'GPU', cpu: 3.04, memoryKb: 2048 },
  ];
  expect(
    mergeMetrics(processes, [
      { tabId: 'a', pid: 7, live: true },
      { tabId: 'b', pid: 7, live: true },
      { tabId: 'c', pid: 7, live: false },
      { tabId: 'd', pid: null, live: true },
    ]),
  ).toEqual({
    views: [
      { tabId: 'a', pid: 7, cpu: 1.26, memMb: 10, shared: true },
      { tabId: 'b', pid: 7, cpu: 1.26, memMb: 10, shared: true },
      { tabId: 'c', pid: 7, cpu: 0, memMb: 0, shared: false },
      { tabId: 'd', pid: null, cpu: 0, memMb: 0, shared: false },
    ],
    totals: { cpu: 1.3, memMb: 10, gpuCpu: 3, gpuMemMb: 2, live: 2 },
  });
});
