/** The messages and errors of a page, and what the engine has to say about it. */
import type { ConsoleEntry, SeenValue } from '../../../shared/inspected.ts';
import { fromEngineAddress } from '../../../shared/own-address.ts';
import type { Fields } from '../connection.ts';
import { formatted, seenValue } from './values.ts';

const MOST = 1000;
/** A page can log more in a moment than anyone reads in a day, and all of it passes through the window. */
const TELL_MS = 50;
const MOST_A_SECOND = 500;
const LEVELS: Record<string, ConsoleEntry['level']> = {
  verbose: 'debug',
  debug: 'debug',
  info: 'info',
  warning: 'warn',
  error: 'error',
  assert: 'error',
  clear: 'clear',
};
/** Counts across all pages, so that numbers are never reused. */
let lastSeq = 0;

export class PageConsole {
  readonly #emit: (entry: ConsoleEntry) => void;
  #entries: ConsoleEntry[] = [];
  #untold: ConsoleEntry[] = [];
  #timer: NodeJS.Timeout | undefined;
  /** How many entries may be sent now. A page that is loading may log a lot. */
  #allowed = MOST;
  #lastTold = 0;
  document = 0;

  constructor(emit: (entry: ConsoleEntry) => void) {
    this.#emit = emit;
  }

  since(seq: number): ConsoleEntry[] {
    return this.#entries.filter((entry) => entry.seq > seq);
  }

  end(): void {
    clearTimeout(this.#timer);
  }

  /** A new document has loaded. */
  went(document: number, url: string): void {
    this.document = document;
    this.#add('page', [], { text: fromEngineAddress(url) });
  }

  interrupted(): void {
    this.#add('warn', [{ type: 'text', text: 'A script that logged in an endless loop was stopped.' }], {});
  }

  heard(sessionId: string, method: string, params: Fields): void {
    if (method === 'Runtime.consoleAPICalled') {
      const { type, args, stackTrace, timestamp } = params;
      if (type === 'endGroup') return;
      this.#add(LEVELS[type] ?? 'log', formatted(args, sessionId), {
        ...placeOf(stackTrace?.callFrames[0]),
        time: timestamp,
      });
    } else if (method === 'Runtime.exceptionThrown') {
      const { exceptionDetails: details, timestamp } = params;
      const value = details.exception && seenValue(details.exception, sessionId);
      this.#add('error', [{ type: 'text', text: details.text }, ...(value ? [value] : [])], {
        ...placeOf({ ...details, ...details.stackTrace?.callFrames[0] }),
        time: timestamp,
      });
    } else if (method === 'Log.entryAdded') {
      const { level, text, url, lineNumber, timestamp } = params.entry;
      this.#add(LEVELS[level] ?? 'log', [{ type: 'text', text }], {
        ...placeOf({ url, lineNumber }),
        time: timestamp,
      });
    }
  }

  #add(level: ConsoleEntry['level'], values: SeenValue[], more: Partial<ConsoleEntry>): void {
    const { document } = this;
    const entry: ConsoleEntry = {
      seq: ++lastSeq,
      document,
      level,
      values,
      text: values.map(({ text }) => text).join(' '),
      url: '',
      line: 0,
      time: Date.now(),
      ...more,
    };
    this.#entries.push(entry);
    if (this.#entries.length > MOST) this.#entries = this.#entries.slice(-MOST / 2);
    this.#untold.push(entry);
    if (this.#untold.length > 2 * MOST) this.#untold = newest(this.#untold, MOST);
    this.#timer ??= setTimeout(() => this.#tell(), TELL_MS);
  }

  #tell(): void {
    const now = performance.now();
    const gained = ((now - this.#lastTold) / 1000) * MOST_A_SECOND;
    const allowed = Math.min(MOST, this.#allowed + gained);
    const entries = newest(this.#untold, Math.floor(allowed));
    this.#allowed = Math.max(0, allowed - entries.length);
    this.#lastTold = now;
    this.#untold = [];
    this.#timer = undefined;
    for (const entry of entries) this.#emit(entry);
  }
}

/** The newest entries, with a note about those that were left out. */
function newest(entries: ConsoleEntry[], most: number): ConsoleEntry[] {
  if (entries.length <= most) return entries;
  const left = entries.slice(0, entries.length - most);
  const text = 'The page logs more than can be shown. Some messages were left out.';
  const note: ConsoleEntry = {
    ...left.at(-1)!,
    level: 'warn',
    values: [{ type: 'text', text }],
    text,
    url: '',
    line: 0,
  };
  return [
    ...left.filter(({ level }) => level === 'page' || level === 'clear'),
    note,
    ...entries.slice(entries.length - most),
  ];
}

const placeOf = (place: Fields | undefined) => ({
  url: fromEngineAddress(place?.url ?? ''),
  line: place?.url ? (place.lineNumber ?? -1) + 1 : 0,
});
