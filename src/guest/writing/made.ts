import { report } from '../report.ts';

/** Reading a page takes fewer presses: on its notices, its menu, and "Show more". */
const PLACES = 5;
const SCROLLS = /^(Arrow\w+| )$/;
const DRAWN = 'canvas, svg, svg *';

/**
 * Reports once per document that the user has made something there without a field, such as a beat, a drawing, or a tune, or has given it
 * files. It would be lost with the page, as typed text is.
 */
export function tellMade(): void {
  const places = new Set<unknown>();
  const ended = new AbortController();
  const tell = () => {
    ended.abort();
    report('quib:written');
  };
  const add = (place: unknown) => {
    places.add(place);
    if (places.size >= PLACES) tell();
  };
  const hear = (event: MouseEvent) => {
    const [target] = event.composedPath();
    if (!event.isTrusted || event.button !== 0 || !(target instanceof Element) || target.closest('a[href]')) return;
    add(target.matches(DRAWN) ? `${event.pageX} ${event.pageY}` : target);
  };
  const hearKey = (event: KeyboardEvent) => {
    const { isTrusted, key, code, ctrlKey, metaKey, repeat, timeStamp } = event;
    if (!isTrusted || ctrlKey || metaKey) return;
    if (/^\S$/.test(key)) add(code);
    // Keys that scroll count when the page takes them for itself, as games do. They have few of them, so each press counts.
    else if (SCROLLS.test(key) && !repeat) setTimeout(() => event.defaultPrevented && add(timeStamp));
  };
  const options = { capture: true, passive: true, signal: ended.signal };
  addEventListener('pointerdown', hear, options);
  addEventListener('pointerup', hear, options);
  addEventListener('keydown', hearKey, options);
  addEventListener(
    'drop',
    (event) => (event.isTrusted && event.dataTransfer?.files.length ? tell() : hear(event)),
    options,
  );
  // What was pressed to get to another view of the page comes back with its address.
  navigation.addEventListener(
    'currententrychange',
    ({ navigationType }) => navigationType === 'push' && places.clear(),
    options,
  );
}
