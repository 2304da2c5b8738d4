/**
 * Keeps track of how far a page is scrolled and what its forms contain. The page is asked once and answers when something has changed,
 * so a page that nobody touches costs nothing.
 */
import { fromEngineAddress } from '../../shared/own-address.ts';
import type { BrowsingHistoryStore } from '../state/browsing-history.ts';
import type { ClosedTabScroll } from '../state/closed-navigation.ts';
import { noteOwnLink } from '../state/own-links.ts';
import { buildClosedFormCaptureScript } from './closed-form-state.ts';
import type { GuestView } from './guest-view.ts';

const QUIET_MS = 250;
type Sample = { url: string; scroll: ClosedTabScroll; form: unknown; isOwnLink: boolean };

export function watchPage(
  tabId: string,
  view: GuestView,
  history: BrowsingHistoryStore,
): { restart(): void; moved(): void; stop(): void } {
  let current = 0;
  let settling: ReturnType<typeof setTimeout> | undefined;
  const follow = async () => {
    const turn = ++current;
    try {
      for (let last = ''; turn === current; ) {
        const sample = (await view.run(sampleScript(last))) as Sample | null;
        if (turn !== current || !sample) return;
        const url = fromEngineAddress(sample.url);
        if (!last && sample.isOwnLink) noteOwnLink(tabId, url, 'same');
        last = JSON.stringify(sample);
        history.recordTabScroll(tabId, url, sample.scroll);
        history.recordTabFormState(tabId, url, sample.form);
      }
    } catch {
      /* the page went away; the next one starts anew */
    }
  };
  return {
    restart: () => void follow(),
    /** The page moved to another address within the document and may not have scrolled. */
    moved: () => {
      clearTimeout(settling);
      settling = setTimeout(() => void follow(), QUIET_MS);
    },
    stop: () => {
      clearTimeout(settling);
      current++;
    },
  };
}

/** PDFs are scrolled in their viewer; sounds and films are played. */
export const scrollScript = ({ x, y }: ClosedTabScroll): string =>
  `(globalThis.quibFilePlace ? quibFilePlace(${Number(y)}) : window.scrollTo(${Number(x)}, ${Number(y)}))`;

/** A reloaded page begins its films anew. */
export const filmScript = (film: ClosedTabScroll['film'], isEngines?: boolean): string =>
  `${isEngines ? `${WAY} === 'back_forward' && ` : ''}globalThis.quibPlayed?.(${JSON.stringify(film)})`;

const WAY = "performance.getEntriesByType('navigation')[0]?.type";

/**
 * Whether the engine should have scrolled this page after a history step, and has not. It forgets how far a page was scrolled when the
 * user left it for another site by entering an address (seen in 156). Such files start anew even when they are reloaded.
 */
export const HAS_LOST_PLACE = `['back_forward', globalThis.quibFilePlace && 'reload'].includes(${WAY}) &&
  history.scrollRestoration === 'auto' && window.scrollX === 0 && window.scrollY === 0`;

/**
 * The script that samples the page. `whenDifferent` runs in the page as text, and gets what to look at, the last sample, and how long to
 * wait.
 */
const sampleScript = (last: string) => `(${whenDifferent})(() => ({
  url: location.href,
  scroll: { x: window.scrollX, y: globalThis.quibFilePlace?.() ?? window.scrollY, film: globalThis.quibPlayed?.() ?? undefined },
  form: ${buildClosedFormCaptureScript()},
  isOwnLink: document.referrer.startsWith(location.origin + '/'),
}), ${JSON.stringify(last)}, ${QUIET_MS})`;

/** Runs in the page. Resolves to a sample as soon as it differs from the last one. */
function whenDifferent(look: () => Sample, last: string, quietMs: number): Promise<Sample> {
  return new Promise((resolve) => {
    const page = globalThis as typeof globalThis & { quibPlayedOn?: () => void };
    const names = ['scroll', 'input', 'change'];
    const check = () => {
      const sample = look();
      if (JSON.stringify(sample) !== last) return resolve(sample);
      for (const name of names) addEventListener(name, hear, { passive: true });
      page.quibPlayedOn = hear;
    };
    const hear = () => {
      for (const name of names) removeEventListener(name, hear);
      page.quibPlayedOn = undefined;
      setTimeout(check, quietMs);
    };
    check();
  });
}
