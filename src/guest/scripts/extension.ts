/**
 * Runs in the world of an extension's content scripts, before them. It provides the extension API, and runs each script at the moment it
 * asks for. Scripts for the very start follow this one and register with `quibStarts`; the main process runs the others here when they
 * are needed.
 */
import { EXTENSION_RUN, type RunAt } from '../../shared/extensions.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { offerExtensionApi } from '../extension-api.ts';
import { lay } from '../laid.ts';

declare global {
  var quibStarts: ((index: number, run: () => void) => void) | undefined;
}

const run: PageScripts['extension'] = (place, facts, scripts) =>
  lay(place, (host) => {
    const wanted = [...scripts.entries()].filter(
      ([, { match, allFrames }]) => (allFrames || window.top === window) && new RegExp(match, 's').test(location.href),
    );
    const ready = new Map<number, () => void>();
    const take = (wish: RunAt) => {
      const indices = wanted
        .filter(([index, { runAt }]) => runAt === wish && !ready.has(index))
        .map(([index]) => index);
      return indices.length > 0 ? host.invoke(EXTENSION_RUN, indices) : null;
    };
    offerExtensionApi(host, facts, false);
    globalThis.quibStarts = (index, start) => void (wanted.some(([one]) => one === index) && ready.set(index, start));
    void (async () => {
      await null; // the extension's own scripts follow this one
      if (!document.documentElement) await rootOf(document);
      for (const start of ready.values()) {
        try {
          start.call(globalThis);
        } catch (error) {
          reportError(error);
        }
      }
      await take('document_start'); // the scripts held back until now
      if (document.readyState === 'loading') await heard(document, 'DOMContentLoaded');
      await take('document_end');
      if (document.readyState !== 'complete') await heard(window, 'load');
      await take('document_idle');
    })();
  });
export default run;

const heard = (target: EventTarget, event: string): Promise<unknown> =>
  new Promise((resolve) => target.addEventListener(event, resolve, { once: true }));

/** Resolves before the page's first script runs, since the parser delivers mutations first. */
const rootOf = (document: Document): Promise<void> =>
  new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      if (!document.documentElement) return;
      observer.disconnect();
      resolve();
    });
    observer.observe(document, { childList: true });
  });
