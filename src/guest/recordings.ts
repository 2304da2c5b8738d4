/** Recordings that exist only in the page, and would be lost with it. Calls record nothing. */
import { isCoded } from '../shared/carried.ts';
import { ownDocuments } from './passwords/fields.ts';
import { hearUploads } from './sent.ts';
import { KEPT, RECORDER } from './stand-ins/recorders.ts';

/** In bytes. `last`: what the recorder handed over most recently; `kept`: what the page has put in a safe place since the start. */
type Take = { size: number; last: number; kept: number };
/** "live": it has ended, but its camera or microphone is still on. */
type Recording = 'running' | 'live' | 'ended';

declare global {
  /** The unsaved ones of this document. Only defined once it has recorded something. */
  var quibRecordings: (() => Recording[]) | undefined;
}

export function noteRecordings(): void {
  const takes = new Map<MediaRecorder, Take>();
  const keep = (size = Number.POSITIVE_INFINITY) => {
    for (const take of takes.values()) take.kept += size;
  };
  const grow = ({ target, data }: BlobEvent) => {
    const take = takes.get(target as MediaRecorder);
    if (take) takes.set(target as MediaRecorder, { ...take, size: take.size + data.size, last: data.size });
  };
  const begin = () => {
    hearUploads(({ isRefused, text, size }) => {
      if (!isRefused && (text === null || isCoded(text))) keep(size ?? undefined);
    });
    addEventListener(KEPT, (event) => keep(Number((event as CustomEvent).detail)));
    navigation.addEventListener('navigate', ({ downloadRequest }) => downloadRequest !== null && keep());
    globalThis.quibRecordings = () =>
      [...takes].flatMap(([{ state, stream }, take]) => {
        if (isSafe(take, state === 'inactive')) return [];
        return state !== 'inactive' ? 'running' : stream.active ? 'live' : 'ended';
      });
  };
  addEventListener(
    RECORDER,
    (event) => {
      event.stopImmediatePropagation();
      const recorder = (event as MouseEvent).relatedTarget;
      if (!(recorder instanceof MediaRecorder)) return;
      if (!globalThis.quibRecordings) begin();
      takes.set(recorder, { size: 0, last: 0, kept: 0 });
      recorder.addEventListener('dataavailable', grow);
    },
    true,
  );
}

/** Pages may convert a recording before they save it, and those that send it while it runs are always one piece behind. */
function isSafe({ size, last, kept }: Take, hasEnded: boolean): boolean {
  return hasEnded ? kept >= size / 2 : kept > 0 && kept >= (size - last) / 2;
}

/** Those of the page and its same-site frames. */
export const unsavedRecordings = (): Recording[] =>
  ownDocuments().flatMap(({ defaultView }) => (defaultView as typeof globalThis | null)?.quibRecordings?.() ?? []);
