/** The last warnings and errors of a page, few enough to read and without the addresses in them. */
import type { ConsoleLine } from '../../platform/index.ts';

export type FeedbackLogEntry = { timestamp: number; level: string; message: string };

const FEEDBACK_LOG_LIMIT = 40;
/** Lines kept per document. Repeats are reported at these counts instead. */
const BUDGET = 20;
const MILESTONES = [10, 100, 1000];

export function recentTrouble(lines: ConsoleLine[]): FeedbackLogEntry[] {
  const counts = new Map<string, number>();
  const kept: FeedbackLogEntry[] = [];
  let recorded = 0;
  for (const { level, text, source, line, time } of lines) {
    if (level !== 'warn' && level !== 'error') continue;
    const keep = (message: string, as = level) =>
      kept.push({ timestamp: time, level: as, message: `[active-webview] ${message}` });
    const key = `${level}|${source}|${line}|${text.slice(0, 200)}`;
    const count = (counts.get(key) ?? 0) + 1;
    counts.set(key, count);
    const host = URL.parse(source)?.hostname;
    const said = shorten(withoutAddresses(text)) + (host ? ` (${host}${line ? `:${line}` : ''})` : '');
    if (count > 1) {
      if (MILESTONES.includes(count)) keep(`${said} [×${count}]`);
    } else if (recorded++ < BUDGET) keep(said);
    else if (recorded === BUDGET + 1)
      keep(`…further guest console output suppressed (budget ${BUDGET}/navigation)`, 'warn');
  }
  return kept.slice(-FEEDBACK_LOG_LIMIT);
}

const shorten = (text: string): string => (text.length > 400 ? `${text.slice(0, 400)}…` : text);

/** Joins lines and reduces each address to its host name. */
export const withoutAddresses = (text: string): string =>
  text
    .replace(/https?:\/\/[^\s"'<>]+/gi, (address) => `[URL:${URL.parse(address)?.hostname || 'redacted'}]`)
    .replace(/file:\/\/\/[^\s"'<>]*/gi, '[FILE:redacted]')
    .replace(/\s+/g, ' ')
    .trim();
