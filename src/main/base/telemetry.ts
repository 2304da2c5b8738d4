/** Errors and warnings of this process, reported to the service in batches. Broken telemetry never disturbs the browser. */
import { isPageGone } from '../../platform/errors.ts';
import { getInstallId } from './install-id.ts';
import { appVersion } from './paths.ts';
import { recordRingEntry, scrubAddresses } from './ulog.ts';

/**
 * One entry of a batch. `updater` and `logTail` are set only for entries of type "update", whose
 * `stack` is null.
 */
export type ErrorTelemetryEntry = {
  level: 'error' | 'warn';
  message: string;
  stack: string | null;
  source: 'electron-main';
  type: 'console' | 'exception' | 'update';
  timestamp: number;
  context: { installId: string; platform: string; arch: string; updater?: unknown; logTail?: unknown };
};

export type UpdateOutcomeReport = {
  outcome: string;
  reason: string;
  fromVersion: string;
  targetVersion: string;
  currentVersion: string;
  trigger: string;
  elapsedMs: number;
  argv: readonly string[];
  logTail: unknown;
};

/**
 * `readToken` is asked again for each batch. If it rejects, the batch is sent with an empty token.
 */
export type TelemetryTarget = { serviceOrigin: string; readToken: () => Promise<string> };

const MAX_BUFFER = 100;
const FLUSH_TIMEOUT_MS = 5000;
const FLUSH_INTERVAL_MS = 10_000;
const MAX_MESSAGE = 8000;

/** Later calls do nothing. Entries are buffered until `connectTelemetry` names the service. */
export function installErrorTelemetry(): void {
  // A second install would wrap the wrappers, and each line would be captured twice.
  if (installed) return;
  installed = true;
  for (const [method, level] of [
    ['error', 'error'],
    ['warn', 'warn'],
  ] as const) {
    // Bound before the method is replaced, since the wrapper would otherwise call itself without
    // end.
    const print = console[method].bind(console);
    console[method] = (...args: unknown[]) => {
      print(...args.map((arg) => (typeof arg === 'string' ? scrubAddresses(arg) : arg)));
      capture(level, 'console', args);
    };
  }
  // The reader of our output may be gone. If unhandled, that error would be reported to the same output, endlessly.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  // With these two listeners, Node reports such errors here instead of ending the process.
  process.on('uncaughtException', (error) => report('uncaughtException', error));
  process.on('unhandledRejection', (reason) => report('unhandledRejection', reason));
  // `unref` lets the process end while the timer is still set.
  setInterval(flushErrorTelemetry, FLUSH_INTERVAL_MS).unref();
}

export function connectTelemetry(next: TelemetryTarget): void {
  target = next;
}

export async function flushErrorTelemetry(): Promise<void> {
  // One batch is under way at a time. Without a target the entries stay in the buffer, where
  // `push` drops the oldest once there are 100.
  if (flushing || !target || buffer.length === 0) return;
  flushing = true;
  const entries = buffer;
  // Nothing waits between the check above and this line, so two calls can't take the same entries.
  // What is captured during the sending goes into the new array and waits for a later flush.
  buffer = [];
  try {
    const token = await target.readToken().catch(() => '');
    const { postJson } = await import('./http.ts'); // slow to load, and the engine waits for this file
    await postJson(
      `${target.serviceOrigin}/api/errorLogCaptureNoAuth`,
      { input: { entries, version: appVersion() } },
      { token, timeoutMs: FLUSH_TIMEOUT_MS },
    );
  } catch {
    /* a batch that cannot be delivered is lost */
  } finally {
    // Must also happen after a failure, or no later flush would get past the first check.
    flushing = false;
  }
}

/**
 * Doesn't wait for the timer but flushes at once. If another flush is running, the entry stays in
 * the buffer for a later one.
 */
export async function captureUpdateOutcome(outcome: UpdateOutcomeReport): Promise<void> {
  try {
    const entry = buildUpdateOutcomeEntry(outcome, Date.now(), getInstallId());
    push(entry);
    recordRingEntry({
      level: entry.level,
      message: `[updater:${outcome.outcome}] ${outcome.reason}`,
      timestamp: entry.timestamp,
      tag: 'updater',
    });
    await flushErrorTelemetry();
  } catch {
    /* a batch that cannot be delivered is lost */
  }
}

/**
 * Time and install ID are passed in, so the result depends only on the arguments and the platform.
 * An empty `fromVersion` is shown as "?", and just the first 12 arguments are kept.
 */
export function buildUpdateOutcomeEntry(
  report: UpdateOutcomeReport,
  timestamp: number,
  installId: string,
): ErrorTelemetryEntry {
  const { outcome, reason, fromVersion, targetVersion, currentVersion, trigger, elapsedMs, argv, logTail } = report;
  return {
    level: outcome === 'failed' ? 'error' : 'warn',
    message: `[updater:${outcome}] ${fromVersion || '?'} → ${targetVersion} (now ${currentVersion}): ${reason}`,
    stack: null,
    source: 'electron-main',
    type: 'update',
    timestamp,
    context: {
      installId,
      platform: process.platform,
      arch: process.arch,
      updater: {
        fromVersion,
        targetVersion,
        currentVersion,
        trigger,
        elapsedMs,
        argv: argv.slice(0, 12).map(scrubAddresses),
      },
      logTail,
    },
  };
}

let installed = false;
let target: TelemetryTarget | null = null;
let buffer: ErrorTelemetryEntry[] = [];
let flushing = false;

function report(kind: string, thrown: unknown): void {
  const message = thrown instanceof Error ? thrown.message : String(thrown);
  const stack = thrown instanceof Error ? (thrown.stack ?? null) : null;
  // Written straight to stderr: `console.error` is wrapped and would capture the same error a
  // second time.
  process.stderr.write(`[electron-main] ${kind}: ${scrubAddresses(stack ?? message)}\n`);
  // `capture` gets only text here and couldn't recognize a closed page by itself, so the check
  // comes first. Such an error is still printed above.
  if (!isPageGone(thrown)) capture('error', 'exception', [`[electron-main] ${kind}: ${message}`], stack);
  void flushErrorTelemetry();
}

function capture(level: 'error' | 'warn', type: 'console' | 'exception', args: unknown[], stack?: string | null): void {
  if (args.some(isPageGone)) return; // pages can close at any time; that is not a bug
  try {
    // Addresses are scrubbed before the cut. A cut between "ann:pw" and its "@" would leave a
    // password that no longer looks like one.
    const message = scrubAddresses(args.map(stringifyArg).join(' ')).slice(0, MAX_MESSAGE);
    if (!message) return;
    const timestamp = Date.now();
    // The stack given by `report` comes first, then that of the first Error among the arguments.
    const thrown = stack ?? args.find((arg): arg is Error => arg instanceof Error)?.stack;
    push({
      level,
      message,
      stack: thrown ? scrubAddresses(thrown) : null,
      source: 'electron-main',
      type,
      timestamp,
      context: { installId: getInstallId(), platform: process.platform, arch: process.arch },
    });
    recordRingEntry({ level, message, timestamp, tag: 'electron-main' });
  } catch {
    /* the console line is out already */
  }
}

function push(entry: ErrorTelemetryEntry): void {
  if (buffer.length >= MAX_BUFFER) buffer.shift();
  buffer.push(entry);
}

function stringifyArg(arg: unknown): string {
  if (typeof arg === 'string') return arg;
  if (arg instanceof Error) return arg.stack ? `${arg.message}\n${arg.stack}` : arg.message;
  try {
    // `JSON.stringify` returns undefined for undefined and for functions, and throws on cycles and
    // BigInt; `String` covers both cases.
    return JSON.stringify(arg) ?? String(arg);
  } catch {
    return String(arg);
  }
}
