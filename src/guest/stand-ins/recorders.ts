import { standIn } from '../stand-in.ts';

/** Hands a recorder that starts over to our own world. */
export const RECORDER = 'quib:recorder';
/** Tells our own world how many bytes, perhaps of a recording, the page has put in a safe place. */
export const KEPT = 'quib:kept';

/** How deep in a stored record we look for a recording. */
const MOST_LEVELS = 2;

export function showRecorders(): void {
  if (!globalThis.MediaRecorder) return;
  const { MouseEvent } = globalThis;
  let isFirst = true;
  standIn(
    MediaRecorder.prototype,
    'start',
    (engine) =>
      function (...given) {
        engine.apply(this, given);
        if (isFirst) tellKept();
        isFirst = false;
        dispatchEvent(new MouseEvent(RECORDER, { relatedTarget: this }));
      },
  );
}

/** Uploads and downloads are heard of elsewhere. */
function tellKept(): void {
  const { ArrayBuffer, Blob, CustomEvent } = globalThis;
  const { values } = Object;
  const sizeOf = (value: unknown, levels = MOST_LEVELS): number => {
    if (value instanceof Blob) return value.size;
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength;
    if (levels === 0 || typeof value !== 'object' || value === null) return 0;
    return values(value).reduce<number>((sum, one) => sum + sizeOf(one, levels - 1), 0);
  };
  const tell = (given: unknown) => {
    const detail = sizeOf(given);
    if (detail > 0) dispatchEvent(new CustomEvent(KEPT, { detail }));
  };
  standIn(
    WebSocket.prototype,
    'send',
    (engine) =>
      function (given) {
        engine.call(this, given);
        tell(given);
      },
  );
  for (const name of ['add', 'put'] as const)
    standIn(
      IDBObjectStore.prototype,
      name,
      (engine) =>
        function (...given) {
          const request = engine.apply(this, given);
          tell(given[0]);
          return request;
        },
    );
}
