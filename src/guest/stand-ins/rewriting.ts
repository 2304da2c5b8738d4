/**
 * A page that rewrites itself loses all listeners, including those of our world. Our world adds its own again, but only hears about it
 * after the scripts of the new text, which would then hear the browser's shortcuts first. So the text waits until our world has been
 * told.
 */
import { standIn } from '../stand-in.ts';

export const REWRITTEN = 'quib:rewritten';
export const WAY_AROUND = 'quib:way-around';
/** Text is being written to a document that is still open. */
export const WRITING = 'quib:writing';

export function tellRewriting(): void {
  const { Document, EventTarget, MouseEvent } = globalThis;
  const { apply } = Reflect;
  const { dispatchEvent } = EventTarget.prototype;
  const { write } = Document.prototype;
  const stateOf = Object.getOwnPropertyDescriptor(Document.prototype, 'readyState')!.get!;
  const nothing = globalThis.trustedTypes?.emptyHTML ?? '';

  // This target keeps its listeners. A page may borrow functions from a frame inside it, which disappears with the old content, so each
  // frame knows the targets of the frames around it.
  const way = new EventTarget();
  const ways = [way];
  way.addEventListener(WAY_AROUND, (event) => {
    ways[ways.length] = (event as MouseEvent).relatedTarget!;
  });
  dispatchEvent.call(window, new MouseEvent(REWRITTEN, { relatedTarget: way }));
  const [rewritten, writes] = [new MouseEvent(REWRITTEN), new MouseEvent(WRITING)];
  const tell = (news: Event) => {
    for (let index = 0; index < ways.length; index++) apply(dispatchEvent, ways[index]!, [news]);
  };
  /** Writing to a document that has finished loading reopens it. */
  const writing = (engine: typeof write) =>
    function (this: Document, texts: string[]) {
      const put = () => apply(engine, this, texts);
      if (apply(stateOf, this, []) === 'loading') {
        tell(writes);
        return put();
      }
      const hadFrames = window.length > 0;
      apply(write, this, [nothing]);
      tell(rewritten);
      return hadFrames ? inOwnName(put) : put();
    };
  standIn(
    Document.prototype,
    'open',
    (engine) =>
      function (...args) {
        const opened = apply(engine, this, args);
        if ((opened as Document | null) === this) tell(rewritten); // otherwise the call has opened a window
        return opened;
      },
  );
  for (const name of ['write', 'writeln'] as const) {
    standIn(Document.prototype, name, (engine) => {
      const put = writing(engine);
      return function (...texts) {
        return apply(put, this, [texts]);
      };
    });
  }
}

/**
 * The engine ignores writes from a removed frame, and a frame that rewrites its parent is removed with the old elements. While one of the
 * parent's listeners runs, the engine treats the parent as the writer.
 */
function inOwnName(put: () => void): void {
  const writer = new EventTarget();
  let isPut = false;
  let failure: { error: unknown } | null = null;
  writer.addEventListener('write', () => {
    isPut = true;
    try {
      put();
    } catch (error) {
      failure = { error };
    }
  });
  writer.dispatchEvent(new Event('write'));
  if (failure) throw (failure as { error: unknown }).error;
  if (!isPut) put(); // this function was borrowed from a removed frame, where listeners do not run
}

/** Missing from TypeScript's DOM types. */
declare global {
  var trustedTypes: { emptyHTML: string } | undefined;
}
