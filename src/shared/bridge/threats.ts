/** Known threats: what was blocked in which page, how current the list is, and reports of mistakes. */
import type { ThreatCategory, ThreatVerdict } from '../threats.ts';
import { accountWindows, event, everyWindow, request, state } from './declared.ts';

/** A "stale" list has expired but remains in force. */
export type ThreatReputationStatus = {
  state: 'unconfigured' | 'error' | 'current' | 'stale';
  source: 'built-in' | 'cache' | 'network';
  sequence: number | null;
  generatedAt: number | null;
  expiresAt: number | null;
  ruleCount: number;
  lastAttemptAt: number | null;
  lastSuccessAt: number | null;
  lastError: string | null;
};
/** Windows get the rules themselves from the filter that checks their requests. */
export type ThreatPolicy = { status: ThreatReputationStatus };

/** Everything a report reveals about the page. */
export type ThreatReportMetadata = {
  host: string;
  category: ThreatCategory;
  ruleId: string;
  source: ThreatReputationStatus['source'];
  status: ThreatReputationStatus['state'];
};
/** A prepared report. The form can send it once, using the token. */
export type ThreatFeedback = { token: string; metadata: ThreatReportMetadata };

type Answer = { ok: boolean; reason?: string };

export const threatsBridge = {
  commands: {
    'threat-policy': request<() => ThreatPolicy>({ from: everyWindow }),
    /** The window has blocked this address itself. */
    'threat-warning': request<
      (blocked: { url: string; webContentsId: number }) => { blocked: boolean; verdict: ThreatVerdict | null }
    >({ from: everyWindow }),
    /** Opens the form for reporting a mistaken warning in the account's first window. */
    'threat-report-mistake': request<(page: { webContentsId: number }) => Answer>({
      from: accountWindows,
      refused: { ok: false, reason: 'restricted' },
    }),
    'threat-report-send': request<(report: { token: string; message: string }) => Answer>({
      from: accountWindows,
      refused: { ok: false, reason: 'restricted' },
    }),
    'threat-report-dismiss': request<(page: { webContentsId: number }) => Answer>({ from: everyWindow }),
  },
  events: {
    /** `opened`: the page was already open before it could be blocked, and must be closed. */
    'vantle:threat-blocked':
      event<[blocked: { webContentsId: number; url: string; verdict: ThreatVerdict; opened: boolean }]>('record'),
    'vantle:threat-policy': state<[policy: ThreatPolicy]>('record'),
  },
};
