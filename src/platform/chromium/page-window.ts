/** A window that shows one web page below its title row, in the storage of a session: the sign-in page. */
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import type { TimedKey } from '../../shared/page-key.ts';
import { DRAWN } from '../../shared/page-scripts.ts';
import type { SmallWindow } from '../window.ts';
import type { Page } from './page.ts';
import type { ScriptText } from './page-scripts.ts';
import type { RequestFilters } from './request-filters.ts';
import { prepareSmall } from './small-window.ts';
import type { Launch } from './windows.ts';

export type PageWindowOptions = { title: string; url: string; width: number; height: number };

/** The page arrives like any guest, identified by `token`. */
export function preparePage(
  { title, url, width, height }: PageWindowOptions,
  partition: string,
  theme: 'light' | 'dark',
  scriptText: ScriptText,
  filters: RequestFilters,
): { launch: Launch; token: string } {
  const token = GUEST_NAME + crypto.randomUUID();
  const small = prepareSmall(
    { title, width, height, body: '', style: STYLE, script: scriptText('page-window-wishes') },
    theme,
    scriptText,
  );
  return {
    token,
    launch: {
      path: small.path,
      prepare(send) {
        small.prepare(send);
        // Runs in the page's own world, the only one that sees the details of the element's events.
        send('Page.addScriptToEvaluateOnNewDocument', {
          source: [...filters.sources, scriptText('page-window', { token, src: url, partition })].join(';\n'),
        });
      },
    },
  };
}

/**
 * Keys pressed before the page can receive them go to the window's own page. Call the returned function for each page that the window
 * shows: once drawn, the page gets the focus and those keys.
 */
export function keepEarlyKeys(window: SmallWindow): (page: Page) => void {
  const early: TimedKey[] = [];
  let drawn: Page | null = null;
  const press = () => {
    if (drawn && !drawn.destroyed) for (const key of early.splice(0)) drawn.press(key);
  };
  window.on('typed', (key) => {
    early.push(key);
    press();
  });
  return (page) => {
    const look = async () => {
      if (!(await page.run(`${DRAWN}.then(() => true)`).catch(() => false))) return; // it has navigated to another document
      stop();
      page.element?.tell('keyboard');
      if (!page.focused) await new Promise((resolve) => page.once('focus', () => resolve(null)));
      drawn = page;
      press();
    };
    const stop = page.on('dom-ready', look);
    if (page.url && !page.loading) void look();
  };
}

const STYLE = `
header { border-bottom: 1px solid var(--line); }
main { position: relative; }
controlledframe { position: absolute; inset: 0; width: 100%; height: 100%; }
section { position: absolute; inset: 0; display: grid; place-content: center; justify-items: center; gap: 14px; padding: 24px; background: var(--raise); text-align: center; }
`;
