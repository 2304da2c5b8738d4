/** Who used what: a line for each use of a grant, and for each refusal, that the user can read. */
import { appendFileSync, rmSync } from 'node:fs';
import { appendFile, mkdir, rename, stat } from 'node:fs/promises';
import { dirname } from 'node:path';

export type AuditEntry = {
  origin: string;
  /** The right that was used or missing: "fs", "process", "secrets" … */
  use: string;
  /** A path, a program, or the name of a secret; never its content. */
  subject: string;
  allowed: boolean;
  [more: string]: unknown;
};
export type AuditLog = (entry: AuditEntry) => void;

const PAUSE_MS = 250;
const LONGEST_BYTES = 5_000_000;

export type AuditFile = {
  log: AuditLog;
  /** Resolves when all entries so far are in the file. */
  flush(): Promise<void>;
  /** For program exit, when nothing can be awaited. */
  end(): void;
  /** Deletes the record. */
  forget(): void;
};

/** Writes are delayed and batched, so that no call waits. "<file>.1" has the entries before the last few megabytes. */
export function createAuditFile(file: string, { now = Date.now } = {}): AuditFile {
  let lines: string[] = [];
  let timer: NodeJS.Timeout | null = null;
  let writing = Promise.resolve();
  const flush = (): Promise<void> => {
    if (timer) clearTimeout(timer);
    timer = null;
    const text = lines.join('');
    lines = [];
    if (text) writing = writing.then(() => append(file, text));
    return writing;
  };
  return {
    log(entry) {
      lines.push(`${JSON.stringify({ time: new Date(now()).toISOString(), ...entry })}\n`);
      timer ??= setTimeout(flush, PAUSE_MS).unref();
    },
    flush,
    end() {
      if (lines.length === 0) return;
      try {
        appendFileSync(file, lines.splice(0).join(''), { mode: 0o600 });
      } catch (error) {
        complain(error);
      }
    },
    forget() {
      lines = [];
      for (const path of [file, `${file}.1`]) rmSync(path, { force: true });
    },
  };
}

async function append(file: string, text: string): Promise<void> {
  try {
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    const size = (await stat(file).catch(() => null))?.size ?? 0;
    if (size > LONGEST_BYTES) await rename(file, `${file}.1`);
    await appendFile(file, text, { mode: 0o600 });
  } catch (error) {
    complain(error);
  }
}

const complain = (error: unknown) => console.error('[grants] cannot write the audit file:', (error as Error).message);
