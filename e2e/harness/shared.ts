/**
 * One running browser for those tests of a file that need no start of their own: a start takes longer than most of them. Each
 * finds one window with its page alone, and dock and settings of the frame as at a first start. What the browser keeps stays:
 * history, closed tabs, site data, decisions about sites, downloads. Who must find none of it, or ends the browser, has `startApp`.
 */
import { afterAll, onTestFailed } from 'vitest';
import { FAVORITES_GROUP_ID } from '../../src/main/dock/dock-store.ts';
import { defaultConfig } from '../../src/shared/chrome-config.ts';
import type { DockPatch, DockStructure } from '../../src/shared/records.ts';
import { type App, FOLDED, startApp } from './app.ts';
import { Page, until } from './page.ts';
import type { Fields } from './protocol.ts';
import { asleep } from './session.ts';

type State = DockStructure & Pick<DockPatch, 'dockRevision' | 'dockVersion'>;
type Running = { app: App; size: string; round: number };

const OPEN = '[role=dialog], .menu:not([data-closed]), .reader, .panel, .find-bar, .toast, .sb.rail';
const SOON = 20_000;
const SIZE = '[innerWidth, innerHeight, screenX, screenY].join()';

/** Call this once per file. Each test calls the result, which opens an address and returns the shared browser. */
export function shareApp(): (address: string) => Promise<App> {
  let running: Running | null = null;
  const end = async () => {
    const last = running;
    running = null;
    await last?.app[Symbol.asyncDispose]();
  };
  afterAll(end);
  return async (address) => {
    onTestFailed(end);
    if (running)
      await startAfresh(running, address).catch((error: Error) => {
        console.log(`A new browser, since the last test left something behind: ${error.message}`);
        return end();
      });
    if (running) return running.app;
    const app = await startApp({ args: [`--url=${address}`] });
    try {
      running = { app, size: await (await app.window()).run(SIZE), round: 0 };
    } catch (error) {
      await app[Symbol.asyncDispose]();
      throw error;
    }
    return app;
  };
}

/** Closes anything open on top of the window, and all other windows. */
export async function putAway(app: App, frame: Page): Promise<void> {
  for (let left = await app.questions(); left > 0; left = await app.questions()) {
    await (await app.page('blank.html')).press('Escape');
    await until(async () => (await app.questions()) < left, 'the end of a question', SOON);
  }
  for (const targetId of (await app.windows()).slice(1)) await app.protocol.send('Target.closeTarget', { targetId });
  await until(
    async () => {
      if (await frame.run("!!document.querySelector('[role=dialog], .menu:not([data-closed]), .reader')"))
        await frame.press('Escape');
      return frame.run(`(() => {
      const CLOSE = '.panel [aria-label^=Close], .find-bar [aria-label^=Close], .toast [aria-label=Dismiss]';
      for (const button of document.querySelectorAll(CLOSE)) button.click();
      return !document.querySelector('${OPEN}');
    })()`);
    },
    'a tidy window',
    SOON,
  );
}

async function startAfresh(running: Running, address: string): Promise<void> {
  const { app, size } = running;
  const frame = await app.window();
  await frame.run(
    `Promise.all([vantle.invoke('set-chrome-config', ${JSON.stringify({ ...defaultConfig, ...FOLDED })}), vantle.invoke('set-theme', 'system')])`,
  );
  await putAway(app, frame);

  const before = await pagesOf(app);
  // A page with typed text outlives its tab for as long as the tab can be reopened. An empty page does not.
  for (const id of before)
    void (await Page.attach(app.protocol, id)).send('Page.navigate', { url: 'about:blank' }).catch(() => {});
  const { apps, groups } = await stateOf(frame);
  const round = ++running.round; // unique ids, so that no page of the last test is mistaken for one of the new tabs
  const named = (id: string) => `${id}-${round}`;
  const activeTabId = named('shared');
  const dock = {
    tabs: [
      asleep({ id: activeTabId, url: address, hibernated: false }),
      ...apps.map(({ id, startUrl }) => asleep({ id: named(id), app: id, url: startUrl ?? '' })),
    ],
    apps: apps.map((one) => ({ ...one, selectedTabId: named(one.id) })),
    groups: groups.filter(({ id }) => id === FAVORITES_GROUP_ID),
  };
  app.sites.visits.splice(0);
  app.service.received.splice(0);
  const view = { activeTabId, activeAppId: null, split: null };
  const isAlone = async () => {
    // If the last test typed into its pages, the window offers to restore them, since another window seems to have closed them.
    await frame.run("for (const button of document.querySelectorAll('.toast [aria-label=Dismiss]')) button.click()");
    const now = await pagesOf(app);
    if (now.length === 0 || now.some((id) => before.includes(id))) return false;
    return frame.run(`document.querySelectorAll('.tab').length === 1 && ${SIZE} === '${size}'`);
  };
  const open = async () => {
    const { dockRevision, dockVersion } = await stateOf(frame);
    await frame.run(`vantle.invoke('set-session', ${JSON.stringify({ ...dock, ...view, dockRevision, dockVersion })})`);
    await stateOf(frame); // the window adopts the new dock as if another window had changed it
    return until(isAlone, 'the page alone', 2000);
  };
  await until(open, 'the page alone', SOON); // the first attempt leaves behind a tab whose title was just changing
}

/** Asks the main process for the window's state, which also brings the window up to date. */
const stateOf = (frame: Page): Promise<State> =>
  frame.run(`new Promise((resolve) => {
    const stop = vantle.onState((state) => {
      if (state.privateWindow === undefined) return;
      stop?.();
      resolve(state);
    });
    void vantle.invoke('ready');
  })`);

/** The pages that show an address. The engine may keep a spare empty page, or one that was stopped before it had an address. */
async function pagesOf(app: App): Promise<string[]> {
  const { targetInfos } = await app.protocol.send('Target.getTargets', { filter: [{}] });
  return targetInfos
    .filter(({ type, url }: Fields) => type === 'webview' && url && url !== 'about:blank')
    .map(({ targetId }: Fields) => targetId);
}
