/** Alarms of web apps. They are stored in a file, so alarms that were due while the browser was closed go off at its next start. */
import { readJson, writeJsonAtomic } from '../base/files.ts';

export type Alarm = {
  id: string;
  fireAtMs: number;
  title?: string;
  body?: string;
  /** The site of the app that set the alarm. */
  origin: string;
};
export type AlarmParts = { file: string; fire(alarm: Alarm): void; now?: () => number };

/** Timers are limited to 24 days, and stop while the machine sleeps. */
const LONGEST_WAIT_MS = 30_000;
const MOST_PER_SITE = 500;

export class Alarms {
  readonly #parts: AlarmParts;
  readonly #now: () => number;
  /** Alarms by site and id, so that apps can't reach each other's. */
  readonly #alarms: Map<string, Alarm>;
  #timer: NodeJS.Timeout | undefined;
  #lastTime = 0;

  /** Alarms that are already due go off immediately. */
  constructor(parts: AlarmParts) {
    this.#parts = parts;
    this.#now = parts.now ?? Date.now;
    this.#alarms = new Map(readJson(parts.file, readAlarms) ?? []);
    this.#look();
  }

  schedule(origin: string, id: string, delaySeconds: number, title: string, body: string): void {
    const key = keyOf(origin, id);
    if (!this.#alarms.has(key) && this.#of(origin).length >= MOST_PER_SITE)
      throw new Error(`alarm.schedule: there are ${MOST_PER_SITE} alarms already`);
    this.#alarms.set(key, { id, fireAtMs: this.#readClock() + delaySeconds * 1000, title, body, origin });
    this.#save();
    this.#look();
  }

  /** Cancels one alarm, or all of the site's alarms if there is no id. */
  cancel(origin: string, id: string | null | undefined): void {
    for (const key of id ? [keyOf(origin, id)] : this.#of(origin)) this.#alarms.delete(key);
    this.#save();
  }

  clear(): void {
    this.#alarms.clear();
    this.#save();
  }

  #look(): void {
    clearTimeout(this.#timer);
    const now = this.#readClock();
    const due = [...this.#alarms].filter(([, { fireAtMs }]) => fireAtMs <= now);
    for (const [key] of due) this.#alarms.delete(key);
    if (due.length > 0) this.#save(); // saved first, because an alarm that fails would otherwise come back at each start
    for (const [, alarm] of due) this.#parts.fire(alarm);
    const next = Math.min(...[...this.#alarms.values()].map(({ fireAtMs }) => fireAtMs));
    if (next === Number.POSITIVE_INFINITY) return;
    const wait = Math.min(LONGEST_WAIT_MS, Math.max(0, next - now));
    this.#timer = setTimeout(() => this.#look(), wait).unref();
  }

  /** If the clock was set back, moves the alarms with it. They would go off that much later. */
  #readClock(): number {
    const now = this.#now();
    const setBack = this.#lastTime - now;
    this.#lastTime = now;
    if (setBack > 0) {
      for (const alarm of this.#alarms.values()) alarm.fireAtMs -= setBack;
      this.#save();
    }
    return now;
  }

  #of(origin: string): string[] {
    return [...this.#alarms].filter(([, alarm]) => alarm.origin === origin).map(([key]) => key);
  }

  #save(): void {
    writeJsonAtomic(this.#parts.file, Object.fromEntries(this.#alarms), { secret: true });
  }
}

const keyOf = (origin: string, id: string): string => `${origin} ${id}`;

function readAlarms(value: unknown): [string, Alarm][] | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  return Object.entries(value as Record<string, Alarm>).filter(
    ([, alarm]) => typeof alarm?.id === 'string' && Number.isFinite(alarm.fireAtMs) && URL.canParse(alarm.origin),
  );
}
