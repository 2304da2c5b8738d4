/**
 * A page that writes itself anew loses all listeners, those of our world too. Our world adds its own again, but hears of it only after the
 * scripts of the new text, which would hear the browser's keys first. So the text waits until our world was told.
 */
export const REWRITTEN = 'quib:rewritten';
export const WAY_AROUND = 'quib:way-around';

export function tellRewriting(): void {
  const { Document, EventTarget, MouseEvent } = globalThis;
  const { apply } = Reflect;
  const { dispatchEvent } = EventTarget.prototype;
  const { open, write, writeln } = Document.prototype;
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
  const news = new MouseEvent(REWRITTEN);
  const tell = () => {
    for (let index = 0; index < ways.length; index++) apply(dispatchEvent, ways[index]!, [news]);
  };
  /** A text that is written once the page is there opens the document anew by itself. */
  const writing = (engine: typeof write) =>
    function (this: Document, texts: string[]) {
      if (apply(stateOf, this, []) !== 'loading') {
        apply(write, this, [nothing]);
        tell();
      }
      return apply(engine, this, texts);
    };
  const [writeText, writeLine] = [writing(write), writing(writeln)];
  const own = {
    open(this: Document, ...args: unknown[]) {
      const opened = apply(open, this, args);
      if (opened === this) tell(); // otherwise the call has opened a window
      return opened;
    },
    write(this: Document, ...texts: string[]) {
      return apply(writeText, this, [texts]);
    },
    writeln(this: Document, ...texts: string[]) {
      return apply(writeLine, this, [texts]);
    },
  };
  for (const name of ['open', 'write', 'writeln'] as const)
    Object.defineProperty(Document.prototype, name, { value: own[name] });
}

/** Missing in the compiler's list. */
declare global {
  var trustedTypes: { emptyHTML: string } | undefined;
}
