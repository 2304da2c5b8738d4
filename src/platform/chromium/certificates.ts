/** Certificates that the engine does not accept. It holds the load until somebody has judged the certificate. */
import { createHash } from 'node:crypto';
import { connect } from 'node:tls';
import type { Certificate, CertificateProblem } from '../session.ts';
import type { Fields } from './connection.ts';
import type { Page } from './page.ts';

type Judge = (problem: CertificateProblem) => Promise<boolean> | boolean;
/** Where a host is really reached, for names that only the engine was told of. */
export type Reach = (host: string, port: number) => { host: string; port: number };

/** Without these a page's bad certificates are simply refused. */
export const HOLD_CERTIFICATES = [
  { method: 'Security.enable', params: {} },
  { method: 'Security.setOverrideCertificateErrors', params: { override: true } },
];

export class SessionCertificates {
  judge: Judge | null = null;
  readonly #reach: Reach;
  /** Judged in this run, so that a page's hundred requests to one host are one question. */
  readonly #judged = new Map<string, Promise<boolean>>();

  constructor(reach: Reach) {
    this.#reach = reach;
  }

  async failed(
    page: Page,
    send: (method: string, params: Fields) => Promise<Fields>,
    { eventId, errorType, requestURL }: Fields,
  ): Promise<void> {
    const accepted = await this.#isAccepted(page, requestURL, errorType).catch(() => false);
    void send('Security.handleCertificateError', { eventId, action: accepted ? 'continue' : 'cancel' });
  }

  async #isAccepted(page: Page, url: string, error: string): Promise<boolean> {
    const { judge } = this;
    if (!judge) return false;
    const { hostname, port, host } = new URL(url);
    const certificate = await readCertificate(hostname, Number(port) || 443, this.#reach);
    const key = `${host} ${certificate.fingerprint}`;
    let verdict = this.#judged.get(key);
    if (!verdict) {
      verdict = Promise.resolve(judge({ contents: page, url, error, certificate }));
      this.#judged.set(key, verdict);
      // A refusal holds for what waits now; the next visit asks again.
      const forget = () => void this.#judged.delete(key);
      verdict.then((accepted) => {
        if (!accepted) forget();
      }, forget);
    }
    return verdict;
  }
}

/** The engine names the error but not the certificate, so the server is asked for it once more. */
export function readCertificate(hostname: string, port: number, reach: Reach): Promise<Certificate> {
  const servername = hostname.replace(/^\[|\]$/g, '');
  return new Promise((resolve, reject) => {
    const isAddress = /^[\d.]+$|:/.test(servername);
    const socket = connect(
      { ...reach(servername, port), ...(!isAddress && { servername }), rejectUnauthorized: false, timeout: 10_000 },
      () => {
        const certificate = socket.getPeerX509Certificate();
        socket.destroy();
        if (!certificate) return reject(new Error('The server shows no certificate'));
        resolve({
          fingerprint: `sha256/${createHash('sha256').update(certificate.raw).digest('base64')}`,
          issuer: nameIn(certificate.issuer),
          subject: nameIn(certificate.subject),
          validStart: Date.parse(certificate.validFrom) / 1000,
          validExpiry: Date.parse(certificate.validTo) / 1000,
        });
      },
    );
    socket.on('timeout', () => socket.destroy(new Error('The server does not answer')));
    socket.on('error', reject);
  });
}

/** The part that people know: the common name, else the organisation. */
const nameIn = (fields: string | undefined): string =>
  /^CN=(.*)$/m.exec(fields ?? '')?.[1] ?? /^O=(.*)$/m.exec(fields ?? '')?.[1] ?? '';

/** Reads the engine's own "MAP name address:port" rules. */
export function reachBy(rules: string[]): Reach {
  const known = rules
    .map((rule) => /^MAP (\S+) (\S+)$/.exec(rule))
    .filter((match) => match !== null)
    .map(([, from, to]) => ({ from: from!, to: to! }));
  return (host, port) => {
    for (const { from, to } of known) {
      const [name, wanted] = from.split(':');
      if (
        (wanted && Number(wanted) !== port) ||
        !(name === host || (name!.startsWith('*') && host.endsWith(name!.slice(1))))
      )
        continue;
      const [address, toPort] = to.split(':');
      return { host: address!, port: Number(toPort) || port };
    }
    return { host, port };
  };
}
