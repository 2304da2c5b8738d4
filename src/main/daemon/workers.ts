/** What web apps are answered about their workers. Those that start with the computer are kept in a file, and keep the browser alive. */
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { quibDir } from '../base/paths.ts';
import { Refusal } from '../calls/index.ts';
import type { WorkerManager } from './worker-manager.ts';

export type BootWorkerEntry = { origin: string; path: string };

export type WorkersParts = {
  /** Null while nothing can run workers. */
  manager: WorkerManager | null;
  setBackgroundEnabled(enabled: boolean): void;
  file?: string;
};

export class WorkersAdapter {
  readonly #parts: WorkersParts;
  readonly #file: string;
  /** Workers registered in this run to start with the computer, by id. */
  readonly #boot = new Map<string, BootWorkerEntry>();

  constructor(parts: WorkersParts) {
    this.#parts = parts;
    this.#file = parts.file ?? join(quibDir(), 'boot-workers.json');
  }

  async register(origin: string, path: string, boot = false): Promise<{ id: string }> {
    const { manager, setBackgroundEnabled } = this.#parts;
    if (!manager) throw new Refusal('unavailable', 'NativeUnavailable: workers');
    const { id } = await manager.register(origin, { path, boot });
    if (boot) {
      const entry = { origin, path };
      this.#boot.set(id, entry);
      const others = this.#load().filter((one) => !isSame(one, entry));
      writeJsonAtomic(this.#file, [...others, entry]);
      setBackgroundEnabled(true);
    }
    return { id };
  }

  unregister(origin: string, id: string): void {
    const entry = this.#boot.get(id);
    if (entry?.origin === origin) {
      this.#boot.delete(id);
      writeJsonAtomic(
        this.#file,
        this.#load().filter((one) => !isSame(one, entry)),
      );
    }
    this.#parts.manager?.unregister(origin, id);
  }

  list(origin: string): string[] {
    return this.#parts.manager?.list(origin) ?? [];
  }

  /** Runs at browser startup. A worker that cannot start now is retried next time. */
  async rehydrate(): Promise<void> {
    const entries = this.#load();
    if (entries.length === 0) return;
    this.#parts.setBackgroundEnabled(true);
    for (const entry of entries) {
      const worker = await this.#parts.manager
        ?.register(entry.origin, { path: entry.path, boot: true })
        .catch(() => null);
      if (worker) this.#boot.set(worker.id, entry);
    }
  }

  #load(): BootWorkerEntry[] {
    return readJson(this.#file, readEntries) ?? [];
  }
}

const readEntries = (value: unknown): BootWorkerEntry[] | null =>
  Array.isArray(value)
    ? value.filter((item) => typeof item?.origin === 'string' && typeof item.path === 'string')
    : null;

const isSame = (one: BootWorkerEntry, other: BootWorkerEntry): boolean =>
  one.origin === other.origin && one.path === other.path;
