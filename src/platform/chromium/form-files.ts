/**
 * What servers call the files that they return for a submitted form. Only that response tells: another request might get something else, or
 * repeat what the form did.
 */
import type { Fields } from './connection.ts';
import { fileNameIn } from './file-name.ts';
import type { RequestReports } from './request-reports.ts';

type Headers = { requestId: string; statusCode: number; headers: Record<string, string> };

export class FormFiles {
  readonly #reports: RequestReports;
  /** The frames whose form has no response yet. */
  readonly #waiting = new Set<string>();
  /** The newest headers as the server sent them. A response comes without the letters that the engine can't read. */
  #headers: Headers | null = null;
  #hear: ((headers: Headers) => void) | null = null;
  #last: { url: string; name: Promise<string | undefined> } | null = null;

  constructor(reports: RequestReports) {
    this.#reports = reports;
  }

  submitted(frameId: string): void {
    this.#waiting.add(frameId);
    this.#reports.start(this);
  }

  /** Comes just before or after its response. */
  receivedHeaders(headers: Headers): void {
    if (this.#waiting.size === 0) return;
    this.#headers = headers;
    this.#hear?.(headers);
  }

  responded({ type, frameId, requestId, response }: Fields): void {
    if (type !== 'Document' || !this.#waiting.has(frameId)) return;
    const name = new Promise<string | undefined>((resolve) => {
      this.#hear = (sent) => {
        if (sent.requestId !== requestId || sent.statusCode !== response.status) return; // of a redirect
        this.#hear = null;
        const disposition = Object.entries(sent.headers).find(([name]) => /^content-disposition$/i.test(name));
        resolve(fileNameIn(disposition?.[1] ?? ''));
        this.ended(frameId);
      };
    });
    this.#last = { url: response.url, name };
    if (this.#headers) this.#hear?.(this.#headers);
  }

  ended(frameId: string): void {
    if (!this.#waiting.delete(frameId) || this.#waiting.size > 0) return;
    this.#headers = this.#hear = null;
    this.#reports.end(this);
  }

  /** Null if the file at this address was not the response to the last form. */
  nameOf(url: string): Promise<string | undefined> | null {
    return this.#last?.url === url ? this.#last.name : null;
  }
}
