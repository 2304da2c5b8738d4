/** What all scripts have in common that are laid into the pages of a session. */
import type { Place } from '../shared/page-scripts.ts';
import type { PageHost } from '../shared/quib-host.ts';
import { throughDoor } from './door.ts';
import { installHost } from './host.ts';

declare global {
  /** The document that already has the script. Only in our own worlds. */
  var quibLaidIn: Document | undefined;
}

/** Calls `run` in each document that the script is for, with its connection to the main process. */
export function lay({ door, match, frames, isPageWorld }: Place, run: (host: PageHost) => void): void {
  const wanted = window.top === window ? match : frames;
  const fits = wanted === null ? null : new RegExp(wanted, 's');
  const isBlank = location.href.startsWith('about:');
  if (fits && !isBlank && !fits.test(location.href)) return;
  if (door === null) installHost();
  const host = door === null ? quibHost : throughDoor(door); // before the page's first script, which could eavesdrop
  const start = () => {
    if (fits && !fits.test(location.href)) return;
    if (!isPageWorld) {
      if (globalThis.quibLaidIn === document) return; // the script was laid in time after all
      globalThis.quibLaidIn = document;
    }
    run(host);
  };
  start();
  if (fits && isBlank) whenReplaced(start);
}

/** If the page accessed a frame while it was blank, the frame keeps its window for the site's next document. */
function whenReplaced(start: () => void): void {
  const blank = document;
  addEventListener(
    'pagehide',
    () => {
      const { port1, port2 } = new MessageChannel();
      let looks = 0;
      port1.onmessage = () => {
        if (document !== blank) start();
        else if (++looks < MOST_LOOKS) port2.postMessage(null);
      };
      port2.postMessage(null);
    },
    { once: true },
  );
}
const MOST_LOOKS = 1000;
