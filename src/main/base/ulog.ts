/** The tagged log: console, daily file, a ring of the newest entries, and remote debug sessions. */
import { dirname } from 'node:path';
import { emptyLogs, LogFile, removeOldLogs } from './log-file.ts';

export type LogLevel = 'debug' | 'log' | 'info' | 'warn' | 'error' | (string & {});
export type LogFields = Record<string, unknown>;
export type LogEntry = { level: LogLevel; message: string; timestamp: number; tag: string; fields?: LogFields };
export type DebugLogSession = { active: boolean; grep: string; level: string; sessionId: string };
/** Forwards entries without reporting back. Must not log through `ulog` itself. */
export type DebugLogShipper = { debugLogIngest(entries: LogEntry[]): unknown };

const RANK: Record<string, number> = { debug: 0, log: 1, info: 2, warn: 3, error: 4 };
const FLUSH_DELAY_MS = 250;
const FLUSH_BATCH = 50;
const MAX_PENDING = 200;
const RING_MAX = 200;

export function ulog(tag: string, message: string, fields: LogFields = {}, level: LogLevel = 'info'): void {
  const hasFields = Object.keys(fields).length > 0;
  const text = scrubAddresses(message);
  const clean = hasFields ? scrubFields(fields) : fields;
  const line = `[${tag}] ${text}`;
  console.log(line);
  appendToLogFile(`[${new Date().toISOString()}] [${level}] ${line}${hasFields ? ` ${toJson(clean)}` : ''}`);
  const entry = (): LogEntry => ({
    level,
    message: text,
    timestamp: Date.now(),
    tag,
    ...(hasFields && { fields: clean }),
  });
  recordRingEntry(entry());

  if (!session.active) return;
  if ((RANK[level] ?? RANK.info!) < session.rank) return;
  if (session.filter && !session.filter.test(line)) return;
  enqueue(entry());
}

/**
 * Makes text safe to log: strips user, password, query, and fragment from addresses, since they can contain tokens. All log entries pass
 * through it, so callers need not think of it.
 */
export function scrubAddresses(text: string): string {
  if (!text.includes('://')) return text;
  return text.replace(/\b([a-z][a-z0-9+.-]*:\/\/)(?:[^\s/?#"'<>\\]*@)?([^\s?#"'<>\\]*)([?#][^\s"'<>\\]*)?/gi, '$1$2');
}

export function recordRingEntry(entry: LogEntry): void {
  ring.push(entry);
  if (ring.length > RING_MAX) ring.shift();
}

/** The newest entries, oldest first. */
export function recentLogs(count: number): LogEntry[] {
  return count > 0 ? ring.slice(-count) : [];
}

export function configureDebugSession({ active, grep, level, sessionId }: DebugLogSession): void {
  session = { active, rank: RANK[level] ?? 0, filter: active && grep ? safeRegExp(grep) : null };
  console.log(`[DebugLog] session ${active ? 'ACTIVE' : 'off'} grep=${grep} level=${level} sid=${sessionId}`);
}

export function attachDebugLog(next: DebugLogShipper, _deviceId: string): void {
  shipper = next;
}

/**
 * Opens today's log (UTC); a process keeps the file it started with. Earlier lines are not lost. A log that we may not write to, as after a
 * start as root, must not keep the browser from starting.
 */
export function openMainLog(folder: string): void {
  try {
    const next = new LogFile(folder, 'vantle');
    logFile?.close();
    logFile = next;
    removeOldLogs(folder);
  } catch (error) {
    console.error('[log] cannot write the log file:', (error as Error).message);
  }
  flushMainLog();
}

/** This process's log file, or "". */
export const mainLogFile = (): string => logFile?.path ?? '';

/** Lines from one turn of the event loop are written together; the rest is written at exit. */
export function appendToLogFile(line: string): void {
  if (waiting.length >= 10_000) return; // no log could be opened
  waiting.push(line);
  if (waiting.length === 1) setImmediate(flushMainLog).unref();
}

export function flushMainLog(): void {
  if (logFile === null || waiting.length === 0) return;
  logFile.write(`${waiting.join('\n')}\n`);
  waiting = [];
}

/** Forgets all entries so far, since they name pages that the user visited. */
export function forgetLogs(): void {
  waiting = [];
  ring.length = 0;
  if (logFile) emptyLogs(dirname(logFile.path));
}

/** The entry's own format: "[<time>] [main] <arguments>". */
export function log(...args: unknown[]): void {
  console.log(...args.map((arg) => (typeof arg === 'string' ? scrubAddresses(arg) : arg)));
  appendToLogFile(
    `[${new Date().toISOString()}] [main] ${scrubAddresses(args.map((arg) => (typeof arg === 'string' ? arg : toJson(arg))).join(' '))}`,
  );
}

let session: { active: boolean; rank: number; filter: RegExp | null } = { active: false, rank: 0, filter: null };
let shipper: DebugLogShipper | null = null;
let pending: LogEntry[] = [];
let flushTimer: NodeJS.Timeout | null = null;
let logFile: LogFile | null = null;
let waiting: string[] = [];
const ring: LogEntry[] = [];

function enqueue(entry: LogEntry): void {
  if (pending.length >= MAX_PENDING) return;
  pending.push(entry);
  if (pending.length >= FLUSH_BATCH) flush();
  else flushTimer ??= setTimeout(flush, FLUSH_DELAY_MS).unref();
}

function flush(): void {
  if (flushTimer) clearTimeout(flushTimer);
  flushTimer = null;
  if (pending.length === 0 || !shipper) return;
  const batch = pending;
  pending = [];
  shipper.debugLogIngest(batch);
}

const scrubFields = (fields: LogFields): LogFields =>
  Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [name, typeof value === 'string' ? scrubAddresses(value) : value]),
  );

function safeRegExp(source: string): RegExp | null {
  try {
    return new RegExp(source);
  } catch {
    return null;
  }
}

function toJson(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}
