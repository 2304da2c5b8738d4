/**
 * Certificates that the engine does not accept. It refuses the load and shows its own page, which knows the certificate in question and
 * can let exactly that one pass (156). So the certificate that the user judges is the one that is let through. The engine remembers the
 * answer for the host, in memory and only for the partition. For anything that a page loads from elsewhere, nobody is asked.
 */
import { createHash, X509Certificate } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { LoadFailure } from '../contents.ts';
import type { Certificate, CertificateProblem } from '../session.ts';
import type { Loads } from './loads.ts';
import type { Page } from './page.ts';
import type { PageLink } from './page-link.ts';

export type CertificateJudge = (problem: CertificateProblem) => Promise<boolean> | boolean;
/** The data in the scripts of the engine's own certificate error page. */
type Refusal = { pem: string; overridable: boolean };

const isCertificateError = (code: number) => code <= -200 && code > -300;
/** How long the engine may take to show its page after the refusal. */
const PATIENCE_MS = 5000;

export class PageCertificates {
  readonly #page: Page;
  readonly #send: PageLink['send'];
  readonly #loads: Loads;

  constructor(page: Page, send: PageLink['send'], loads: Loads) {
    this.#page = page;
    this.#send = send;
    this.#loads = loads;
  }

  /**
   * False if nobody is asked, otherwise whether the load continues at once. If the answer takes longer, the load fails, but the certificate
   * can still be accepted.
   */
  retries(failure: LoadFailure): Promise<boolean> | false {
    const { certificateJudge: judge } = this.#page.session;
    return failure.mainFrame && isCertificateError(failure.code) && judge
      ? this.#judge(judge, failure).catch(() => false)
      : false;
  }

  async #judge(judge: CertificateJudge, failure: LoadFailure): Promise<boolean> {
    const refusal = await this.#read();
    // Sites that insist on a good certificate allow no exceptions.
    if (!refusal?.overridable) return false;
    await this.#loads.told(); // else the start of this very load would close the question
    if (this.#page.destroyed) return false;
    const { url, description: error } = failure;
    const verdict = judge({ contents: this.#page, url, error, certificate: describe(refusal.pem) });
    if (typeof verdict === 'boolean') return verdict && this.#accept(refusal.pem);
    void verdict.then(async (accepted) => {
      if (accepted && (await this.#accept(refusal.pem))) this.#loads.resumed(failure);
    });
    return false;
  }

  async #read(): Promise<Refusal | null> {
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end && !this.#page.destroyed; await delay(20)) {
      // The engine's page stays hidden: our question replaces it, and it would only frighten users who have already answered.
      const refusal = await this.#run<Refusal | null>(`(() => {
        if (document.readyState === 'loading' || typeof certificateErrorPageController !== 'object') return null;
        document.documentElement.style.display = 'none';
        const { pem, overridable } = loadTimeDataRaw;
        return { pem, overridable };
      })()`);
      if (refusal) return refusal;
    }
    return null;
  }

  /** The engine may be showing another page by now, with another certificate. */
  async #accept(pem: string): Promise<boolean> {
    return this.#run<boolean>(`(() => {
      if (location.protocol !== 'chrome-error:' || loadTimeDataRaw.pem !== ${JSON.stringify(pem)}) return false;
      certificateErrorPageController.proceed();
      return true;
    })()`);
  }

  async #run<Value>(script: string): Promise<Value> {
    const expression = `location.protocol === 'chrome-error:' ? ${script} : null`;
    const { result } = await this.#send('Runtime.evaluate', { expression, returnByValue: true }).catch(() => ({
      result: {}, // the page is between two documents
    }));
    return result.value ?? null;
  }
}

function describe(pem: string): Certificate {
  const certificate = new X509Certificate(pem); // the first in the chain is the server's own
  return {
    fingerprint: `sha256/${createHash('sha256').update(certificate.raw).digest('base64')}`,
    issuer: nameIn(certificate.issuer),
    subject: nameIn(certificate.subject),
    validStart: Date.parse(certificate.validFrom) / 1000,
    validExpiry: Date.parse(certificate.validTo) / 1000,
  };
}

/** The part people recognize: the common name, or else the organization. */
const nameIn = (fields: string | undefined): string =>
  /^CN=(.*)$/m.exec(fields ?? '')?.[1] ?? /^O=(.*)$/m.exec(fields ?? '')?.[1] ?? '';
