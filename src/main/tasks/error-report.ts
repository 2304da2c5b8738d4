import { postJson } from '../base/http.ts';
import type { TaskErrorReport } from './task-manager.ts';

const MOST_CHARACTERS = 8000;

/** Reports a task's failure to its own site. If the report can't be delivered, it is silently dropped. */
export async function reportTaskError(report: TaskErrorReport): Promise<void> {
  const origin = report.origin.replace(/\/$/, '');
  if (!origin) return;
  await postJson(`${origin}/api/errorLogCaptureNoAuth`, { input: errorLogOf(report, origin, Date.now()) }).catch(
    () => {},
  );
}

export function errorLogOf(report: TaskErrorReport, origin: string, timestamp: number) {
  const { id, kind, entry, phase, message, stack, code, signal, uptimeMs, sessionId, stderrTail } = report;
  const context = [
    `phase=${phase}`,
    ...(code === undefined ? [] : [`code=${code}`]),
    ...(signal ? [`signal=${signal}`] : []),
    `uptimeMs=${uptimeMs}`,
    ...(sessionId ? [`session=${sessionId}`] : []),
    `entry=${entry}`,
  ].join(' ');
  const text = `[coding-task-host] ${kind} task ${id} failed: ${message} (${context})`;
  return {
    entries: [
      {
        level: 'error',
        message: text.slice(0, MOST_CHARACTERS),
        ...(stack && { stack }),
        url: `${origin}/?session=${encodeURIComponent(sessionId ?? '')}`,
        timestamp,
        source: 'coding-task-host',
        type: 'console',
      },
    ],
    logs: stderrTail
      ? [{ timestamp, level: 'error', message: `[stderr tail]\n${stderrTail}`.slice(0, MOST_CHARACTERS) }]
      : [],
  };
}
