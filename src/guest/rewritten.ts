/**
 * A page can rewrite itself with document.open(). That removes all listeners from its window and document, including those of our
 * worlds. Without this script, the page would then lack the browser's shortcuts and menus.
 */
import { forEachDocument } from './host.ts';
import { REWRITTEN, WAY_AROUND, WRITING } from './stand-ins/rewriting.ts';

declare global {
  /**
   * The page's own world uses this to report that the page has rewritten itself. Only in our scripts' world, where same-site frames can
   * reach each other's.
   */
  var quibWay: EventTarget | undefined;
}

type Added = Parameters<EventTarget['addEventListener']>;

const onRewritten: (() => void)[] = [];

/** Calls `run` each time the page has rewritten itself, to restore what the old elements took with them, such as observers. */
export function whenRewritten(run: () => void): void {
  onRewritten.push(run);
}

/** Restores our listeners when the page rewrites itself. Runs before any other script in this world. */
export function keepListeners(): void {
  const addWindows = remember(window);
  let addDocuments = () => {};
  const listenAgain = () => {
    addWindows();
    addDocuments();
  };
  addEventListener(REWRITTEN, ({ relatedTarget: way }: MouseEventInit) => {
    if (!way || globalThis.quibWay) return; // our script was there before the page's
    way.addEventListener(REWRITTEN, listenAgain);
    way.addEventListener(WRITING, makeRoom);
    globalThis.quibWay = way;
    for (const around of waysAround()) way.dispatchEvent(new MouseEvent(WAY_AROUND, { relatedTarget: around }));
  });
  forEachDocument(() => {
    addDocuments = remember(document);
    // Some pages rewrite themselves through the engine's own function, which reports nothing. And whatever went with the old elements can
    // only be restored once the new ones exist.
    new MutationObserver((changes) => {
      if (!changes.some(({ removedNodes }) => removedNodes.length > 0)) return;
      listenAgain();
      for (const run of onRewritten) run();
      setTimeout(hearKeysWhileEmpty, EMPTY_MS);
    }).observe(document, { childList: true });
  });
}

/** Any earlier, and the page might still add its own elements. */
const EMPTY_MS = 100;
let placeholder: Element | null = null;

/** The engine sends keys only to elements, and a page may open its document long before writing to it. */
function hearKeysWhileEmpty(): void {
  if (document.documentElement) return;
  placeholder = document.createElement('html');
  document.append(placeholder);
}

/** The engine ignores writes while there is already an element. */
function makeRoom(): void {
  placeholder?.remove();
  placeholder = null;
}

function waysAround(): EventTarget[] {
  const ways: EventTarget[] = [];
  try {
    for (let frame: Window = window; frame !== frame.parent; ) {
      frame = frame.parent;
      const { quibWay } = frame as unknown as typeof globalThis;
      if (quibWay) ways.push(quibWay);
    }
  } catch {
    // from here on, the frames belong to another site
  }
  return ways;
}

/** Tracks a target's listeners. Returns a function that adds them all again; the engine ignores those that still exist. */
function remember(target: EventTarget): () => void {
  const { addEventListener, removeEventListener } = EventTarget.prototype;
  let kept: Added[] = [];
  const forget = ([type, listener, options]: Added) => {
    kept = kept.filter((one) => one[0] !== type || one[1] !== listener || captures(one[2]) !== captures(options));
  };
  target.addEventListener = (...added: Added) => {
    forget(added);
    kept.push(added);
    addEventListener.apply(target, added);
  };
  target.removeEventListener = (...removed: Added) => {
    forget(removed);
    removeEventListener.apply(target, removed);
  };
  return () => {
    for (const added of kept) addEventListener.apply(target, added);
  };
}

const captures = (options: Added[2]): boolean => (typeof options === 'object' ? !!options.capture : !!options);
