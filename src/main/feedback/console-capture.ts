/** The last warnings and errors of a page, few enough to read and without the addresses in them. */
import type { ConsoleLine } from '../../platform/index.ts';

export type FeedbackLogEntry = { timestamp: number; level: string; message: string };

const FEEDBACK_LOG_LIMIT = 40;
/** Lines of one document. Repeats are told at these counts instead. */
const BUDGET = 20;
const MILESTONES = [10, 100, 1000];

export class GuestConsoleCapture {
  #counts = new Map<string, number>();
  #recorded = 0;
  #lines: FeedbackLogEntry[] = [];

  consider({ level, text, source, line }: ConsoleLine): void {
    if (level !== 'warn' && level !== 'error') return;
    const key = `${level}|${source}|${line}|${text.slice(0, 200)}`;
    const count = (this.#counts.get(key) ?? 0) + 1;
    this.#counts.set(key, count);
    const host = URL.parse(source)?.hostname;
    const said = shorten(withoutAddresses(text)) + (host ? ` (${host}${line ? `:${line}` : ''})` : '');
    if (count > 1) {
      if (MILESTONES.includes(count)) this.#keep(`${said} [×${count}]`, level);
    } else if (this.#recorded < BUDGET) {
      this.#recorded++;
      this.#keep(said, level);
    } else if (this.#recorded === BUDGET) {
      this.#recorded++;
      this.#keep(`…further guest console output suppressed (budget ${BUDGET}/navigation)`, 'warn');
    }
  }

  reset(): void {
    this.#counts.clear();
    this.#recorded = 0;
    this.#lines = [];
  }

  recent(): FeedbackLogEntry[] {
    return this.#lines;
  }

  #keep(message: string, level: string): void {
    const entry = { timestamp: Date.now(), level, message: `[active-webview] ${message}` };
    this.#lines = [...this.#lines, entry].slice(-FEEDBACK_LOG_LIMIT);
  }
}

const shorten = (text: string): string => (text.length > 400 ? `${text.slice(0, 400)}…` : text);

/** On one line, of each address nothing but whose it is. */
export const withoutAddresses = (text: string): string =>
  text
    .replace(/https?:\/\/[^\s"'<>]+/gi, (address) => `[URL:${URL.parse(address)?.hostname || 'redacted'}]`)
    .replace(/file:\/\/\/[^\s"'<>]*/gi, '[FILE:redacted]')
    .replace(/\s+/g, ' ')
    .trim();
