/** What this process uses, and how late its events are. Node itself measures the delays, so that none of our timers has to run for it. */
import { monitorEventLoopDelay } from 'node:perf_hooks';

const HEARTBEAT_MS = 200;
/** A timer this late was delayed by the machine sleeping. */
const SUSPEND_GAP_MS = 10_000;

export class OwnLoad {
  readonly #period: number;
  readonly #delays = monitorEventLoopDelay({ resolution: HEARTBEAT_MS });
  #before: number | null = null;

  /** `period`: how often `read` will be called. */
  constructor(period: number) {
    this.#period = period;
    this.#delays.enable();
  }

  /** How busy this process has been since the last call. */
  read() {
    const { heapUsed, heapTotal } = process.memoryUsage();
    const { user, system } = process.cpuUsage();
    const used = (user + system) / 1000;
    const share = this.#before === null ? 0 : Math.min(1, (used - this.#before) / this.#period);
    this.#before = used;
    const late = Math.max(0, Math.round(this.#delays.max / 1e6) - HEARTBEAT_MS);
    this.#delays.reset();
    return {
      cpuPressure: Math.round(share * 100) / 100,
      eventLoopLagMs: late > SUSPEND_GAP_MS ? 0 : late,
      heapUsedMb: megabytes(heapUsed),
      heapTotalMb: megabytes(heapTotal),
    };
  }

  end(): void {
    this.#delays.disable();
  }
}

const megabytes = (bytes: number): number => Math.round(bytes / 104_857.6) / 10;
