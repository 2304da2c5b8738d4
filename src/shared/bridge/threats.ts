/** Listed threats. Without a provider of lists no address is blocked, so there is nothing to warn of and nothing to report. */
import { event, everyWindow, accountWindows, request, state } from './declared.ts';

export type ThreatVerdict = { action: 'block'; ruleId: string; category: string; host: string };

export const threatsBridge = {
  commands: {
    'threat-policy': request<() => { rules: unknown[]; status: string }>({
      from: everyWindow,
      absent: { rules: [], status: 'unconfigured' },
    }),
    'threat-warning': request<() => { blocked: boolean; verdict: null }>({
      from: everyWindow,
      absent: { blocked: false, verdict: null },
    }),
    'threat-report-mistake': request<() => { ok: boolean; reason?: string }>({
      from: accountWindows,
      refused: { ok: false, reason: 'restricted' },
      absent: { ok: false },
    }),
    'threat-report-dismiss': request<() => { ok: boolean }>({ from: everyWindow, absent: { ok: false } }),
  },
  events: {
    'vantle:threat-blocked': event<[blocked: { webContentsId: number; verdict: ThreatVerdict }]>('record'),
    'vantle:threat-policy': state<[policy: { rules?: unknown[] }]>('record'),
  },
};
