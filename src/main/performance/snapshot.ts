/** What is told of a process or page, and how the report is sent. One that cannot be delivered is lost, which does no harm. */
import type { Session } from '../../platform/index.ts';
import { isAuthCookie } from '../accounts/index.ts';
import { postJson } from '../base/http.ts';
import { recordRingEntry, scrubAddresses } from '../base/ulog.ts';
import type { Shell } from '../shell/index.ts';

const MEMBERS = [
  'trigger',
  'source',
  'url',
  'cpuPressure',
  'eventLoopLagMs',
  'heapUsedMb',
  'heapTotalMb',
  'longTaskCount',
  'domNodeCount',
  'lcpMs',
  'fcpMs',
  'cls',
  'callTree',
  'startupMs',
  'startupLongTasks',
  'version',
] as const;
/** A measurement. Omitted values are sent as null. */
export type PerfSnapshot = { trigger: string; source: string } & Partial<
  Record<(typeof MEMBERS)[number], string | number | null>
>;

const POST_TIMEOUT_MS = 3000;
const BUSY = 0.5;

/** `session`: the session of the page, or of the browser's user. */
export async function postSnapshot(
  { settings }: Shell,
  { cookies }: Session,
  snapshot: PerfSnapshot,
  origin: string,
): Promise<void> {
  const input = Object.fromEntries(MEMBERS.map((member) => [member, snapshot[member] ?? null]));
  if (snapshot.url) input.url = scrubAddresses(String(snapshot.url));
  try {
    const sent = await cookies.get({ url: origin, name: settings.authCookie });
    const token = sent.find((cookie) => isAuthCookie(cookie, settings))?.value ?? null;
    await postJson(`${origin}/api/perfSnapshotCaptureNoAuth`, { input }, { token, timeoutMs: POST_TIMEOUT_MS });
  } catch {
    return;
  }
  const { source, cpuPressure, eventLoopLagMs } = snapshot;
  const share = Number(cpuPressure ?? 0);
  if (share <= BUSY) return;
  note('warn', `${source} cpu:${Math.round(share * 100)}% lag:${eventLoopLagMs ?? 0}ms`);
}

/** Adds a line to the log that is attached to reports to us. */
export function note(level: 'info' | 'warn', message: string): void {
  recordRingEntry({ level, message: `[perf] ${message}`, timestamp: Date.now(), tag: 'perf-orchestrator' });
}
