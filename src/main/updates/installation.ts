/**
 * The folder that an installed copy runs from; docs/updates.md shows it. "current" names the version that starts, and only a
 * rename changes it, so there is always a whole one, whenever the machine stops.
 */
import { execFile } from 'node:child_process';
import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { unpack } from '../base/archives.ts';
import { compareVersions } from './version.ts';

type Link = 'current' | 'previous' | 'failed';

export class Installation {
  readonly home: string;
  readonly versions: string;

  constructor(home: string) {
    this.home = home;
    this.versions = join(home, 'versions');
  }

  /** The version that a link points to. */
  named(link: Link): string | null {
    try {
      return basename(readlinkSync(join(this.home, link)));
    } catch {
      return null;
    }
  }

  has(version: string): boolean {
    return lstatSync(join(this.versions, version), { throwIfNoEntry: false })?.isDirectory() === true;
  }

  /** Unpacks an archive whose signature was verified. The version is added completely or not at all. */
  async add(version: string, archive: string): Promise<void> {
    const aside = join(this.versions, `${version}.${process.pid}.new`);
    rmSync(aside, { recursive: true, force: true });
    mkdirSync(aside, { recursive: true });
    try {
      await unpack(archive, aside);
      const { version: real } = JSON.parse(readFileSync(join(aside, 'package.json'), 'utf8')) as { version: unknown };
      if (real !== version) throw new Error(`The archive of version ${version} contains version ${real}.`);
      await promisify(execFile)('sync', ['-f', aside]).catch(() => {}); // or a power failure could leave empty files
      if (!this.has(version)) renameSync(aside, join(this.versions, version));
    } finally {
      await rm(aside, { recursive: true, force: true });
    }
  }

  /** Makes this version start from now on. The previous one stays until this one has proved itself. */
  use(version: string): void {
    if (!this.has(version)) throw new Error(`Version ${version} is not installed.`);
    const current = this.named('current');
    if (current && current !== version) this.#link('previous', current);
    this.#link('current', version);
    rmSync(join(this.home, 'failed'), { force: true });
    // Links into the current version, so that updates can change the launcher too.
    if (!this.#exists('quib-vantle')) symlinkSync('current/quib-vantle', join(this.home, 'quib-vantle'));
  }

  /**
   * Call this when `running` has started successfully. Removes older versions, unless another browser runs from them, and anything
   * unfinished. Does nothing if another version starts from now on, since that one may still need the previous one.
   */
  async settle(running: string): Promise<void> {
    if (this.named('current') !== running) return;
    rmSync(join(this.home, 'previous'), { force: true });
    const failed = this.named('failed');
    for (const name of readdirSync(this.versions)) {
      const path = join(this.versions, name);
      const age = compareVersions(name, running);
      const [, unpacking] = /\.(\d+)\.new$/.exec(name) ?? [];
      const isOver = unpacking
        ? !isAlive(Number(unpacking))
        : name.endsWith('.part')
          ? age <= 0
          : (age < 0 || name === failed) && !isUsed(path);
      if (isOver) await rm(path, { recursive: true, force: true }).catch(() => {});
    }
  }

  #exists = (name: string): boolean => lstatSync(join(this.home, name), { throwIfNoEntry: false }) !== undefined;

  #link(name: Link, version: string): void {
    const aside = join(this.home, `${name}.${process.pid}`);
    rmSync(aside, { force: true });
    symlinkSync(join('versions', version), aside);
    renameSync(aside, join(this.home, name));
  }
}

/** Whether a program is running from the folder. Only Linux can tell; elsewhere, a program's files can't be deleted while it runs. */
function isUsed(folder: string): boolean {
  if (process.platform !== 'linux') return false;
  return readdirSync('/proc').some((pid) => {
    try {
      return /^\d+$/.test(pid) && readlinkSync(`/proc/${pid}/exe`).startsWith(`${folder}/`);
    } catch {
      return false; // the process has ended, or belongs to another user
    }
  });
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
