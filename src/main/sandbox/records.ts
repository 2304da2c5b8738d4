/** Which projects were set up, for whom, and where. Read at each use, since two browsers of a user share them. */
import { z } from 'zod';
import { isDamaged, readJson, writeJsonAtomic } from '../base/files.ts';

const record = z.object({
  /** The app that owns the project. No other app can use it by giving its id. */
  origin: z.string(),
  folder: z.string(),
  /** Identifies the folder itself, wherever it is. */
  mark: z.string().default(''),
  /** Set once programs run under the project's account, until the account is removed. */
  ready: z.boolean(),
  /** The account's uid, which identifies its ACL entries once it is deleted. */
  uid: z.number().nullable(),
  /** The account is deleted, but its ACL entries aren't yet. */
  leaving: z.boolean().default(false),
  tools: z.array(z.string()).default([]),
  /** When access was last up to date, in milliseconds. 0: never, at least not where the folder is now. */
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
    // Without this file, projects' programs would run as the user.
    if (!all && isDamaged(this.#file)) throw new Error(`${this.#file} is damaged. It lists the restricted programs.`);
    return all ?? {};
  }
}

const NEW: ProjectRecord = {
  origin: '',
  folder: '',
  mark: '',
  ready: false,
  uid: null,
  leaving: false,
  tools: [],
  since: 0,
};
