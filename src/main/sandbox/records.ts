/** Which projects were set up, for whom, and where. Read at each use, since two browsers of a user share them. */
import { z } from 'zod';
import { isDamaged, readJson, writeJsonAtomic } from '../base/files.ts';

const record = z.object({
  /** The app that the project belongs to. No other app can use the project by naming it. */
  origin: z.string(),
  folder: z.string(),
  /** Set once programs run under the project's account, until that is removed. */
  ready: z.boolean(),
  /** The account's number, by which its entries are found when it is gone. */
  uid: z.number().nullable(),
  /** The account is gone, and its entries are still to be removed. */
  leaving: z.boolean().default(false),
  tools: z.array(z.string()).default([]),
  /** When everything was in order last, in milliseconds. */
  since: z.number().default(0),
});
export type ProjectRecord = z.infer<typeof record>;
export type Project = ProjectRecord & { id: string };

export class ProjectRecords {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  all(): Project[] {
    return Object.entries(this.#read()).map(([id, one]) => ({ id, ...one }));
  }

  find(id: string): Project | null {
    return this.all().find((one) => one.id === id) ?? null;
  }

  change(id: string, change: Partial<ProjectRecord> | null): void {
    const all = this.#read();
    if (change === null) delete all[id];
    else all[id] = { ...(all[id] ?? NEW), ...change };
    writeJsonAtomic(this.#file, all, { secret: true, indent: 2 });
  }

  #read(): Record<string, ProjectRecord> {
    const all = readJson(this.#file, (value) => z.record(z.string(), record).parse(value));
    // Without this file, programs of projects would run as the user.
    if (!all && isDamaged(this.#file))
      throw new Error(`${this.#file} is damaged. It says which programs are confined.`);
    return all ?? {};
  }
}

const NEW: ProjectRecord = { origin: '', folder: '', ready: false, uid: null, leaving: false, tools: [], since: 0 };
