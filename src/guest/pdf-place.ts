/**
 * How far a PDF is scrolled. The engine's viewer is a frame in an otherwise empty document, and shows the file in a frame of its own. Our
 * scripts in the first and the last of these tell each other, through the main process.
 */
import { PDF_VIEWER } from '../shared/page-questions.ts';
import '../shared/quib-host.ts';
import { report } from './report.ts';

/** Places are parts of the file's length, since the next viewer may show its pages in another size. */
const WHOLE = 1_000_000;
const QUIET_MS = 250;
const ASKING_MS = 500;
const LOADING_MS = 30_000;
/** Once the viewer knows the pages, it goes to the first one, possibly after we have gone to another. */
const SETTLING_MS = 2000;

declare global {
  /** In a document around a PDF, a sound or a film: how far it is scrolled or played. With `wanted`, it goes there. */
  var quibFilePlace: ((wanted?: number) => number) | undefined;
}

export function followPdf(): void {
  const { ancestorOrigins } = location;
  if (window.top === window && document.contentType === 'application/pdf') followFile();
  else if (ancestorOrigins.length === 2 && ancestorOrigins[0] === PDF_VIEWER) showPlace();
}

function followFile(): void {
  let place = 0;
  let asking: ReturnType<typeof setTimeout> | undefined;
  quibHost.on('quib:pdf-place', (isWanted, now) => {
    if (isWanted) return;
    clearTimeout(asking);
    place = now as number;
    dispatchEvent(new Event('scroll')); // as in a page that scrolls itself
  });
  const ask = (until: number) => {
    report('quib:pdf-place', true, place);
    if (performance.now() < until) asking = setTimeout(ask, ASKING_MS, until); // the frame with the file may be on its way
  };
  globalThis.quibFilePlace = (wanted) => {
    if (!wanted || place > 0) return place; // the user may have begun to read
    place = wanted;
    ask(performance.now() + LOADING_MS);
    return place;
  };
}

function showPlace(): void {
  const length = () => document.documentElement.scrollHeight;
  const tell = () => report('quib:pdf-place', false, Math.round((scrollY / length()) * WHOLE));
  let telling: ReturnType<typeof setTimeout> | undefined;
  const tellSoon = () => {
    clearTimeout(telling);
    telling = setTimeout(tell, QUIET_MS);
  };
  addEventListener('scroll', tellSoon, { passive: true });
  if (scrollY > 0) tellSoon(); // our script may start late
  quibHost.on('quib:pdf-place', (isWanted, place) => {
    if (!isWanted || length() <= innerHeight) return; // asked again soon
    const until = performance.now() + SETTLING_MS;
    const go = () => {
      if (scrollY === 0) scrollTo(scrollX, ((place as number) / WHOLE) * length());
      if (performance.now() < until) setTimeout(go, QUIET_MS);
    };
    go();
  });
}
