/**
 * Keeps up with how far a page is scrolled and what stands in its forms. The page is asked once and answers when something
 * has changed, so a page that nobody touches costs nothing.
 */
import type { BrowsingHistoryStore } from '../state/browsing-history.ts';
import { buildClosedFormCaptureScript } from './closed-form-state.ts';
import type { GuestView } from './guest-view.ts';

const QUIET_MS = 250;
type Sample = { url: string; scroll: { x: number; y: number }; form: unknown };

export function watchPage(tabId: string, view: GuestView, history: BrowsingHistoryStore): { restart(): void; stop(): void } {
  let current = 0;
  const follow = async () => {
    const turn = ++current;
    try {
      for (let wait = false; turn === current; wait = true) {
        const sample = (await view.run(sampleScript(wait))) as Sample | null;
        if (turn !== current || !sample) return;
        history.recordTabScroll(tabId, sample.url, sample.scroll);
        history.recordTabFormState(tabId, sample.url, sample.form);
      }
    } catch { /* the page went away; the next one starts anew */ }
  };
  return {
    restart: () => void follow(),
    stop: () => void current++,
  };
}

export const scrollScript = ({ x, y }: { x: number; y: number }): string => `window.scrollTo(${Number(x)}, ${Number(y)})`;

const sampleScript = (wait: boolean) => `(${changed})(${wait}, ${QUIET_MS}).then(() => ({
  url: location.href, scroll: { x: window.scrollX, y: window.scrollY }, form: ${buildClosedFormCaptureScript()},
}))`;

/** Runs in the page. */
function changed(wait: boolean, quietMs: number): Promise<void> {
  if (!wait) return Promise.resolve();
  return new Promise((resolve) => {
    const names = ['scroll', 'input', 'change'];
    const hear = () => {
      for (const name of names) removeEventListener(name, hear);
      setTimeout(resolve, quietMs);
    };
    for (const name of names) addEventListener(name, hear, { passive: true });
  });
}
