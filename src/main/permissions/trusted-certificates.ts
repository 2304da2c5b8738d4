/**
 * Certificates that the user accepted for a host: one small file for each identity. What a private window accepts is forgotten
 * with it.
 */
import { join } from 'node:path';
import type { Session } from '../../platform/index.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';

export class TrustedCertificates {
  readonly #known = new WeakMap<Session, Set<string>>();

  /** `folder` is the identity's own folder. */
  has(session: Session, folder: string, host: string, fingerprint: string): boolean {
    return fingerprint !== '' && this.#of(session, folder).has(`${host} ${fingerprint}`);
  }

  add(session: Session, folder: string, host: string, fingerprint: string): void {
    if (!host || !fingerprint) return;
    const known = this.#of(session, folder).add(`${host} ${fingerprint}`);
    if (session.persistent) writeJsonAtomic(fileIn(folder), [...known]);
  }

  release(session: Session): void {
    this.#known.delete(session);
  }

  #of(session: Session, folder: string): Set<string> {
    let known = this.#known.get(session);
    if (!known) {
      const stored = session.persistent
        ? readJson(fileIn(folder), (value) =>
            Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : null,
          )
        : null;
      this.#known.set(session, (known = new Set(stored)));
    }
    return known;
  }
}

const fileIn = (folder: string) => join(folder, 'trusted-certificates.json');
