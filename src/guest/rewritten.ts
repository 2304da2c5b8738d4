/**
 * A page can rewrite itself with document.open(). That removes all listeners from its window and document, including those of our
 * worlds. Without this script, the page would then lack the browser's shortcuts and menus.
 */
import { forEachDocument } from './host.ts';
import { REWRITTEN, WAY_AROUND, WRITING } from './stand-ins/rewriting.ts';

declare global {
  /**
   * The page's own world tells through this that the page writes itself anew. Only in the world of our scripts, where frames of one site
   * find it in each other.
   */
  var quibWay: EventTarget | undefined;
}

type Added = Parameters<EventTarget['addEventListener']>;

const onRewritten: (() => void)[] = [];

/** Runs each time that the page has written itself anew: for what went with the old elements, such as observers. */
export function whenRewritten(run: () => void): void {
  onRewritten.push(run);
}

/** Keeps our listeners when the page writes itself anew. Runs before any other script of this world. */
export function keepListeners(): void {
  const addWindows = remember(window);
  let addDocuments = () => {};
  const listenAgain = () => {
    addWindows();
    addDocuments();
  };
  addEventListener(REWRITTEN, ({ relatedTarget: way }: MouseEventInit) => {
    if (!way || globalThis.quibWay) return; // our script was there before the page
    way.addEventListener(REWRITTEN, listenAgain);
    way.addEventListener(WRITING, makeRoom);
    globalThis.quibWay = way;
    for (const around of waysAround()) way.dispatchEvent(new MouseEvent(WAY_AROUND, { relatedTarget: around }));
  });
  forEachDocument(() => {
    addDocuments = remember(document);
    // Some pages write with the engine's own function, which tells nobody. And what went with the old elements can only be made anew once
    // the new ones are there.
    new MutationObserver((changes) => {
      if (!changes.some(({ removedNodes }) => removedNodes.length > 0)) return;
      listenAgain();
      for (const run of onRewritten) run();
      setTimeout(hearKeysWhileEmpty, EMPTY_MS);
    }).observe(document, { childList: true });
  });
}

/** Sooner the page itself may put its elements there. */
const EMPTY_MS = 100;
let placeholder: Element | null = null;

/** The engine gives keys to elements only, and a page may open its document long before it writes anything. */
function hearKeysWhileEmpty(): void {
  if (document.documentElement) return;
  placeholder = document.createElement('html');
  document.append(placeholder);
}

/** Beside an element that is there already the engine would write nothing. */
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
    // from there on the frames are another site's
  }
  return ways;
}

/** Notes each listener that is added. Returns what adds all of them once more; the engine leaves out those that are still there. */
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
