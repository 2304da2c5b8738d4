/**
 * Finds the newest version that its publisher offers, and downloads its archive. Anything that is not signed is neither kept nor opened.
 */
import { join } from 'node:path';
import { type Archive, ArchiveFailure, isArchive, type Progress, withArchive } from '../base/archives.ts';
import { http } from '../base/http.ts';
import { openSigned } from '../base/signed.ts';
import type { Installation } from './installation.ts';
import { compareVersions } from './version.ts';

/** One archive, as signed by its publisher. Its address is relative to the feed, or absolute. */
export type Release = Archive & { kind: 'release'; version: string; platform: string; arch: string };

const MAX_FEED_BYTES = 1024 * 1024;

export class ReleaseFeed {
  readonly address: string;
  readonly #publicKey: string;
  readonly #installation: Installation;
  readonly #running: string;

  constructor(address: string, publicKey: string, installation: Installation, running: string) {
    this.address = address;
    this.#publicKey = publicKey;
    this.#installation = installation;
    this.#running = running;
  }

  /** The newest version for this machine, or null if it is already running. */
  async newest(): Promise<Release | null> {
    const reply = await http(this.address, { maxBytes: MAX_FEED_BYTES });
    if (!reply.ok) throw new Error(`The list of updates could not be read (${reply.status}).`);
    const list = reply.json();
    if (!Array.isArray(list)) throw new Error('The list of updates has an unknown format.');
    return list
      .map((entry) => readRelease(entry, this.#publicKey))
      .filter(({ platform, arch }) => platform === process.platform && arch === process.arch)
      .filter(({ version }) => compareVersions(version, this.#running) > 0)
      .reduce<Release | null>(
        (best, one) => (best && compareVersions(best.version, one.version) >= 0 ? best : one),
        null,
      );
  }

  /** Downloads and unpacks a version, which is then ready to use. After a lost connection, the next attempt continues. */
  async fetch(release: Release, progress: Progress): Promise<void> {
    const { version, sha256 } = release;
    const installation = this.#installation;
    if (installation.has(version)) return;
    const part = join(installation.versions, `${version}-${sha256.slice(0, 16)}.part`);
    const url = new URL(release.url, `${this.address}/`).href;
    await withArchive({ ...release, url }, { part, what: 'the update', progress }, () =>
      installation.add(version, part),
    );
  }
}

function readRelease(entry: unknown, publicKey: string): Release {
  const signed = openSigned(entry, publicKey);
  if (typeof signed === 'string') throw new ArchiveFailure('The list of updates is not signed by its publisher.');
  const release = JSON.parse(signed.toString()) as Release;
  // The version is used as a folder name.
  const isSound = release.kind === 'release' && /^\d+(\.\d+){1,3}$/.test(release.version) && isArchive(release);
  if (!isSound) throw new ArchiveFailure('The list of updates has an unknown format.');
  return release;
}
