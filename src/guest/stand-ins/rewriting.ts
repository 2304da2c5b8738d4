/**
 * A page that rewrites itself loses all listeners, including those of our world. Our world adds its own again, but only hears about it
 * after the scripts of the new text, which would then hear the browser's shortcuts first. So the text waits until our world has been
 * told.
 */
import { standIn } from '../stand-in.ts';

export const REWRITTEN = 'quib:rewritten';
export const WAY_AROUND = 'quib:way-around';
/** Text comes for a document that is open. */
export const WRITING = 'quib:writing';

export function tellRewriting(): void {
  const { Document, EventTarget, MouseEvent } = globalThis;
  const { apply } = Reflect;
  const { dispatchEvent } = EventTarget.prototype;
  const { write } = Document.prototype;
  const stateOf = Object.getOwnPropertyDescriptor(Document.prototype, 'readyState')!.get!;
  const nothing = globalThis.trustedTypes?.emptyHTML ?? '';

  // This target keeps its listeners. A page may borrow the functions of a frame in it, which goes with the old text: so each frame knows
  // the ways of those around it.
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
  /** A text that is written once the page is there opens the document anew by itself. */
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
 * The engine takes no text from a frame that is gone, and a frame that writes its parent anew goes with the old elements. While a
 * listener of the parent runs, the engine counts the parent as the writer.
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
  if (!isPut) put(); // this function was borrowed from a frame that is gone, and listeners there are silent
}

/** Missing in the compiler's list. */
declare global {
  var trustedTypes: { emptyHTML: string } | undefined;
}
