/**
 * A page may write itself anew with document.open(). That takes all listeners from its window and document, those of our worlds too:
 * it would be without the browser's keys and menus from then on.
 */
import { forEachDocument } from './host.ts';

type Added = Parameters<EventTarget['addEventListener']>;

const onRewritten: (() => void)[] = [];

/** For what goes with the old elements, such as who observes them. */
export function whenRewritten(run: () => void): void {
  onRewritten.push(run);
}

/** Before any other script of this world. */
export function keepListeners(): void {
  const addWindows = remember(window);
  forEachDocument(() => {
    const addDocuments = remember(document);
    // Nothing else tells of it.
    new MutationObserver((changes) => {
      if (!changes.some(({ removedNodes }) => removedNodes.length > 0)) return;
      addWindows();
      addDocuments();
      for (const run of onRewritten) run();
    }).observe(document, { childList: true });
  });
}

/** Returns what adds all listeners once more. The engine leaves out those that are still there. */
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
