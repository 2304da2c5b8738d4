/** The alarms of one account's extensions. They end with the program. */

export type AlarmFacts = { name: string; scheduledTime: number; periodInMinutes?: number };
type Alarm = AlarmFacts & { timer: NodeJS.Timeout };

const MINUTE_MS = 60_000;
/** A longer timer would fire at once. */
const LONGEST_WAIT_MS = 2 ** 31 - 1;

export class Alarms {
  readonly #fire: (bundleId: string, alarm: AlarmFacts) => void;
  readonly #alarms = new Map<string, Map<string, Alarm>>();

  constructor(fire: (bundleId: string, alarm: AlarmFacts) => void) {
    this.#fire = fire;
  }

  /** Sets an alarm, replacing one with the same name. Repeating alarms fire at most once a minute. */
  create(bundleId: string, name: string, { delay, period }: { delay?: unknown; period?: unknown }): void {
    const repeats = period === undefined || period === null ? null : Math.max(1, Number(period) || 1);
    const minutes = Math.max(0, Number(delay ?? 0) || 0) || repeats || 0;
    this.clear(bundleId, name);
    this.#arm(bundleId, {
      name,
      scheduledTime: Date.now() + minutes * MINUTE_MS,
      ...(repeats && { periodInMinutes: repeats }),
    });
  }

  list(bundleId: string): AlarmFacts[] {
    return [...(this.#alarms.get(bundleId)?.values() ?? [])].map(({ timer: _timer, ...facts }) => facts);
  }

  clear(bundleId: string, name: string): void {
    clearTimeout(this.#alarms.get(bundleId)?.get(name)?.timer);
    this.#alarms.get(bundleId)?.delete(name);
  }

  clearAll(bundleId: string): void {
    for (const { name } of this.list(bundleId)) this.clear(bundleId, name);
  }

  end(): void {
    for (const bundleId of this.#alarms.keys()) this.clearAll(bundleId);
  }

  #arm(bundleId: string, facts: AlarmFacts): void {
    const alarms = this.#alarms.get(bundleId) ?? new Map<string, Alarm>();
    this.#alarms.set(bundleId, alarms);
    const ring = () => {
      alarms.delete(facts.name);
      const { periodInMinutes: period } = facts;
      if (period) this.#arm(bundleId, { ...facts, scheduledTime: Date.now() + period * MINUTE_MS });
      this.#fire(bundleId, { ...facts, scheduledTime: Date.now() });
    };
    // Counts the time that passes, since the clock may be set back.
    const wait = (left: number) => {
      const now = Math.min(left, LONGEST_WAIT_MS);
      const timer = setTimeout(() => (left > now ? wait(left - now) : ring()), now).unref();
      alarms.set(facts.name, { ...facts, timer });
    };
    wait(Math.max(0, facts.scheduledTime - Date.now()));
  }
}
