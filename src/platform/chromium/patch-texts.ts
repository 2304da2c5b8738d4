/**
 * What a page sends with PATCH. The element that shows the page hears of the request, but not of its content (seen in 156): many sites save with
 * it, and others only note where someone is.
 */
import type { Sent } from '../../shared/guest-wire.ts';
import type { Fields } from './connection.ts';

export class PatchTexts {
  /** By address. */
  readonly #texts = new Map<string, string>();

  heard({ request }: Fields): void {
    if (request.method === 'PATCH' && request.postData) this.#texts.set(request.url, request.postData);
  }

  /** The request as the element has reported it, with its text if that is known. */
  complete(sent: Sent): Sent {
    const { storedAt = '' } = sent;
    const text = sent.text === null ? this.#texts.get(storedAt) : undefined;
    this.#texts.delete(storedAt);
    return text === undefined ? sent : { ...sent, text, size: text.length };
  }

  forget(): void {
    this.#texts.clear();
  }
}
