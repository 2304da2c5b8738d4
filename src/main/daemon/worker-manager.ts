/** Pages of web apps that keep working without a tab. Each one comes from its app's own site, so it can do whatever the app can. */
import type { CapabilityGate } from './capability-gate.ts';

export type WorkerHandle = { readonly id: string; close(): void };
export type WorkerHost = {
  /** Opens a hidden page. Ids are not reused while the program runs. */
  spawn(origin: string, url: string): Promise<WorkerHandle>;
};

type Gate = Pick<CapabilityGate, 'checkWorkers'>;

export class WorkerManager {
  readonly #gate: Gate;
  readonly #host: WorkerHost;
  readonly #workers = new Map<string, Map<string, WorkerHandle>>();

  constructor(gate: Gate, host: WorkerHost) {
    this.#gate = gate;
    this.#host = host;
  }

  /** Whatever the path is, it never leads to another site. */
  async register(origin: string, { path, boot = false }: { path: string; boot?: boolean }): Promise<{ id: string }> {
    this.#gate.checkWorkers(origin, boot ? { boot } : {});
    const worker = await this.#host.spawn(origin, origin + (path.startsWith('/') ? path : `/${path}`));
    const own = this.#workers.get(origin) ?? new Map<string, WorkerHandle>();
    this.#workers.set(origin, own.set(worker.id, worker));
    return { id: worker.id };
  }

  unregister(origin: string, id: string): void {
    const own = this.#workers.get(origin);
    own?.get(id)?.close();
    own?.delete(id);
  }

  list(origin: string): string[] {
    return [...(this.#workers.get(origin)?.keys() ?? [])];
  }

  closeAll(): void {
    for (const [origin, own] of this.#workers) for (const id of own.keys()) this.unregister(origin, id);
  }
}
