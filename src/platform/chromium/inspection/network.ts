/**
 * The requests of a page, each with what is known about it so far. Requests from before anyone looked are in the page's own list of
 * loaded files.
 */
import type { NetworkEntry, Phases } from '../../../shared/inspected.ts';
import { fromEngineAddress } from '../../../shared/own-address.ts';
import type { Fields } from '../connection.ts';

/**
 * Beyond this count `#add` drops the entries that were put in first, running ones included, so a
 * page that keeps requesting can't fill the memory.
 */
const MOST = 3000;
/** A loading page reports a lot about each request; observers get one event per request and interval. */
const TELL_MS = 100;

/**
 * `began` is on the engine's own clock, in seconds, unlike `start`. It stays 0 if the start was
 * missed, and then `#ends` leaves the duration alone.
 */
type Seen = NetworkEntry & { loader: string; began: number };
/** What a page knows about a file that it has loaded. */
export type Loaded = {
  url: string;
  type: string;
  start: number;
  duration: number;
  size: number;
  status: number;
  isDocument: boolean;
};

/** The page reports what requested a file, the engine what the file is for. */
const KINDS: Record<string, string> = {
  img: 'Image',
  script: 'Script',
  link: 'Stylesheet',
  iframe: 'Document',
  fetch: 'Fetch',
  xmlhttprequest: 'XHR',
  video: 'Media',
  audio: 'Media',
};

export class PageNetwork {
  readonly #emit: (entry: NetworkEntry) => void;
  readonly #mainFrame: string;
  readonly #wantLoaded: () => void;
  readonly #seen = new Map<string, Seen>();
  /**
   * A set, so an entry that changes many times within an interval is sent once, with its latest
   * state.
   */
  readonly #untold = new Set<Seen>();
  #timer: NodeJS.Timeout | undefined;
  /** Time of the last event. Orders the entries, and is close to the time of day. */
  #last = 0;
  document = 0;

  /** `wantLoaded` is called when a request ends whose start we missed. */
  constructor(mainFrame: string, emit: (entry: NetworkEntry) => void, wantLoaded: () => void) {
    this.#mainFrame = mainFrame;
    this.#emit = emit;
    this.#wantLoaded = wantLoaded;
  }

  since(ts: number): NetworkEntry[] {
    // Strictly later, so a caller that passes the highest `ts` it has gets an entry again only if
    // it has changed. The list is in the order of the map, not of `ts`.
    return [...this.#seen.values()].filter((entry) => entry.ts > ts).map(told);
  }

  /** The request that loaded a document belongs to that document. Other document requests led to a file, or to nothing. */
  went(document: number, loader: string): void {
    for (const entry of this.#seen.values()) {
      // `#begins` files the request for a main document under the next number. With 4 as the
      // current document, `went(5, 'B')` leaves the request of loader B at 5 and puts that of
      // loader A back to 4. So the current number may change only after this loop.
      if (entry.document !== document || entry.loader === loader) continue;
      entry.document = this.document;
      this.#changed(entry);
    }
    this.document = document;
  }

  heard(method: string, params: Fields): void {
    const { requestId, timestamp } = params;
    const entry = this.#seen.get(requestId);
    switch (method) {
      case 'Network.requestWillBeSent':
        return this.#begins(params, entry);
      case 'Network.webSocketCreated':
        return void this.#add(requestId, { url: params.url, type: 'WebSocket', method: 'GET' });
      case 'Network.webSocketHandshakeResponseReceived':
        if (entry) this.#changed(Object.assign(entry, answerOf(params.response)));
        return;
      case 'Network.responseReceived': {
        const { response, type } = params;
        const at =
          entry ??
          this.#add(requestId, { url: response.url, type, loader: params.loaderId, start: response.timing && 0 });
        if (response.url.startsWith('data:')) return;
        return this.#changed(Object.assign(at, answerOf(response), { type }));
      }
      case 'Network.dataReceived':
        if (entry) entry.size += params.encodedDataLength;
        return;
      case 'Network.requestServedFromCache':
        if (entry) entry.isCached = true;
        return;
      case 'Network.webSocketClosed':
      case 'Network.loadingFinished':
        if (!entry) return this.#wantLoaded();
        // A cached file cost no traffic. A closed web socket reports no length, so its size stays.
        if (params.encodedDataLength !== undefined) entry.size = entry.isCached ? 0 : params.encodedDataLength;
        return this.#ends(entry, timestamp, 'done');
      case 'Network.loadingFailed':
        if (!entry) return this.#wantLoaded();
        entry.error = params.blockedReason
          ? `Blocked (${params.blockedReason})`
          : params.canceled
            ? 'Cancelled'
            : params.errorText;
        return this.#ends(entry, timestamp, 'failed');
    }
  }

  /** Adds files from the page's own list whose requests we did not see end. */
  add(files: Loaded[]): void {
    // Counts, because a page may load an address several times. If two of three loads were seen,
    // the count goes from 2 to 0 and the third file is added. A document that is still loading
    // counts as known, or it would be there twice.
    const known = new Map<string, number>();
    for (const { url, state, type, document } of this.#seen.values())
      if (document === this.document && (state !== 'running' || type === 'Document'))
        known.set(url, (known.get(url) ?? 0) + 1);
    for (const file of files) {
      if (!/^https?:/.test(file.url)) continue;
      const url = fromEngineAddress(file.url);
      const count = known.get(url) ?? 0;
      if (count) {
        known.set(url, count - 1);
        continue;
      }
      const entry = this.#add(`before ${file.start} ${url}`, {
        ...file,
        type: file.isDocument ? 'Document' : (KINDS[file.type] ?? 'Other'),
      });
      // `#add` starts these at zero whatever it is given. It has queued the entry already, but the
      // timer can't fire before this code is through, so observers get the full values.
      Object.assign(entry, { status: file.status, size: file.size, duration: file.duration });
      entry.state = 'done';
    }
  }

  end(): void {
    clearTimeout(this.#timer);
  }

  #begins(params: Fields, before: Seen | undefined): void {
    const { requestId, loaderId, frameId, request, type = 'Other', timestamp, wallTime, redirectResponse } = params;
    if (request.url.startsWith('data:')) return;
    // The engine keeps the request id across redirects. The finished hop moves to a key of its
    // own, or the `#add` below would replace it. It ends when the next hop starts.
    if (before && redirectResponse) {
      this.#seen.delete(requestId);
      before.id = `${requestId} ${before.began}`;
      this.#seen.set(before.id, Object.assign(before, answerOf(redirectResponse)));
      this.#ends(before, timestamp, 'done');
    }
    // Frames load documents too, so the type is not enough. The entry gets the number of the
    // document to come, which `went` takes back if another loader brings that one.
    const bringsDocument = type === 'Document' && frameId === this.#mainFrame && requestId === loaderId;
    const entry = this.#add(requestId, {
      url: request.url + (request.urlFragment ?? ''),
      method: request.method,
      type,
      loader: loaderId,
      start: wallTime * 1000,
    });
    entry.began = timestamp;
    entry.requestHeaders = request.headers;
    if (bringsDocument) entry.document = this.document + 1;
  }

  #ends(entry: Seen, timestamp: number, state: 'done' | 'failed'): void {
    if (entry.began) entry.duration = Math.max(0, (timestamp - entry.began) * 1000);
    if (entry.phases) {
      const { queued, lookup, connect, send, wait } = entry.phases;
      // The rest of the time is for receiving: 250 ms in all, with 10, 20, 30, 5 and 100 for the
      // other phases, leaves 85.
      entry.phases.receive = Math.max(0, entry.duration - queued - lookup - connect - send - wait);
    }
    entry.state = state;
    this.#changed(entry);
  }

  #add(id: string, facts: Partial<Seen> & { url: string }): Seen {
    const entry: Seen = {
      id,
      ts: 0,
      document: this.document,
      method: facts.method ?? 'GET',
      type: facts.type ?? 'Other',
      status: 0,
      statusText: '',
      mimeType: '',
      size: 0,
      isCached: false,
      start: facts.start || Date.now(),
      duration: 0,
      phases: null,
      requestHeaders: {},
      responseHeaders: {},
      state: 'running',
      error: '',
      loader: facts.loader ?? '',
      began: 0,
      url: fromEngineAddress(facts.url),
    };
    this.#seen.set(id, entry);
    for (const oldest of this.#seen.keys()) {
      if (this.#seen.size <= MOST) break;
      this.#seen.delete(oldest);
    }
    this.#changed(entry);
    return entry;
  }

  #changed(entry: Seen): void {
    // Rises with every change, even within one millisecond or after the clock was set back: if the
    // last was 1000 and it is still 1000, this gives 1000.001. Otherwise `since` could miss a
    // change.
    entry.ts = this.#last = Math.max(this.#last + 0.001, Date.now());
    this.#untold.add(entry);
    // The first change starts the timer and later ones don't restart it, so a busy page can't put
    // off its events.
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      for (const one of this.#untold) this.#emit(told(one));
      this.#untold.clear();
    }, TELL_MS);
  }
}

/**
 * Observers get copies without the two internal fields. `phases` is copied as well because `#ends`
 * writes into it later.
 */
const told = ({ loader, began, ...entry }: Seen): NetworkEntry => ({
  ...entry,
  phases: entry.phases && { ...entry.phases },
});

function answerOf(response: Fields) {
  // `isCached` is left out unless it is true, so that assigning an answer doesn't undo what
  // `requestServedFromCache` has set.
  const { status, statusText, mimeType = '', headers, fromDiskCache = false, timing } = response;
  return {
    status,
    statusText,
    mimeType,
    responseHeaders: headers as Record<string, string>,
    phases: timing ? phasesOf(timing) : null,
    ...(fromDiskCache && { isCached: true }),
  };
}

/** The engine counts from the start of the request and reports -1 for phases that did not occur. */
function phasesOf(timing: Fields): Phases {
  const { dnsStart, dnsEnd, connectStart, connectEnd, sendStart, sendEnd, receiveHeadersEnd } = timing;
  // With -1 for lookup and connect and a send that starts at 2, `queued` is 2, and the phases that
  // did not occur come out as -1 - -1 = 0.
  const first = [dnsStart, connectStart, sendStart].find((at) => at >= 0) ?? 0;
  return {
    queued: first,
    lookup: Math.max(0, dnsEnd - dnsStart),
    connect: Math.max(0, connectEnd - connectStart),
    send: Math.max(0, sendEnd - sendStart),
    wait: Math.max(0, receiveHeadersEnd - sendEnd),
    receive: 0,
  };
}
