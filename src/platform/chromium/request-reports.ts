/** The engine reports either all of a page's requests or none, so it reports them only while somebody needs to know about one. */
import type { Send } from './connection.ts';

export class RequestReports {
  readonly #send: Send;
  readonly #users = new Set<object>();

  constructor(send: Send) {
    this.#send = send;
  }

  start(user: object): void {
    this.#users.add(user);
    void this.#send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }).catch(() => {}); // the page is gone
  }

  end(user: object): void {
    if (this.#users.delete(user) && this.#users.size === 0) void this.#send('Network.disable').catch(() => {}); // the page is gone
  }
}
