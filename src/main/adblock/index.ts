/** Keeps ads and trackers out of pages. */
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import { AD_TRACES, type AdTraces } from '../../shared/ad-traces.ts';
import type { PageBlocking } from '../../shared/bridge/adblock.ts';
import { ulog } from '../base/ulog.ts';
import { loadConfig } from '../configuration/index.ts';
import { type Capability, perShell, type ShellWindowContext, tell } from '../shell/index.ts';
import { Blocking } from './blocking.ts';
import type { RequestKind } from './engine.ts';
import { judgeDownloads, judgeFirstPage, refusesNavigation, refusesWindow } from './refusals.ts';
import { siteOf, spareSite, sparedSites } from './spared-sites.ts';

const blockingOf = perShell((shell) => new Blocking(shell));
/** How many requests were blocked in each page's current document. */
const stopped = new WeakMap<Contents, number>();
/**
 * Resolves when the first page after startup is drawn, or when there is none. Loading the filter lists waits for it, so as not to slow that
 * page down.
 */
const firstPageOf = perShell(() => Promise.withResolvers<unknown>());
/**
 * A frame callback runs before the frame is painted, so the timeout of 20 ms after it gives the
 * painting time to happen.
 */
const DRAWN = 'new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn, 20)))';
const LONGEST_WAIT_MS = 2000;

export const adblock: Capability = {
  name: 'ad blocking',
  start: (shell) =>
    shell.platform.channels.handle(AD_TRACES, 'guest', async ({ contents, frame }, traces) => {
      await blockingOf.of(shell).settled; // the first page loads before the lists, so its ads are hidden a little later
      const context = contents.window && shell.contextOf(contents.window);
      // The page counts as spared when its window has no context, when it is not a web page, or
      // when the user spared its site.
      const isSpared = !context || !/^https?:/.test(frame.url) || !isOn(context, siteOf(frame.url));
      return isSpared ? null : blockingOf.of(shell).hidden(frame.url, traces as AdTraces);
    }),
  commands: {
    'adblock-stats': ({ shell }) => {
      const { enabled, active, blocked } = blockingOf.of(shell);
      return { enabled, active, blocked };
    },
    'adblock-page': (context, { webContentsId }) => {
      const guest = context.ownedGuest(webContentsId, 'adblock-page');
      // A guest that this window does not own ends here, and its falsy value is the answer.
      return guest && pageBlocking(context, guest);
    },
    'adblock-site': async (context, { webContentsId, on }) => {
      const guest = context.ownedGuest(webContentsId, 'adblock-site');
      const site = guest && siteOf(guest.url);
      // Only a real change of a valid site goes on, so repeating the current setting does not
      // reload the page.
      if (guest && site && typeof on === 'boolean' && on !== isOn(context, site)) {
        // The command speaks of blocking and the list of sparing, hence the negation: on = false
        // adds the site to the spared ones.
        spareSite(context, site, !on);
        blockingOf.of(context.shell).sparedSitesChanged(context.contentSession);
        await context.win.contents.run('0'); // make sure that the window has the new rules before the page reloads
        guest.reload();
      }
      return guest && pageBlocking(context, guest);
    },
  },
  // Hands over judgeFor itself, not a judge, because no window context is known here.
  identityOpened: ({ session, ends }, shell) => void ends.defer(judgeDownloads(shell, session, judgeFor)),
  windowOpened(context) {
    if (blockingOf.of(context.shell).enabled) attach(context); // blocking is already on, so cover the window's first page too
  },
  firstLoad(context) {
    const { shell, win } = context;
    const firstPage = firstPageOf.of(shell);
    // A promise settles once, so this has no effect if the page was drawn earlier. The unref keeps
    // the timer from holding the process open.
    setTimeout(() => firstPage.resolve(null), LONGEST_WAIT_MS).unref();
    void firstPage.promise.then(async () => {
      // The window may have closed during the wait.
      if (win.destroyed) return;
      // Attaching comes before start, which then installs the filter for this session as soon as
      // it has read cached rules.
      attach(context);
      // Either the environment variable or the saved setting can turn blocking off; both must
      // allow it.
      const active = await blockingOf.of(shell).start(shell.env.QUIB_ADBLOCK !== '0' && loadConfig(shell).adblock);
      ulog('adblock', `blocking ${active ? 'active' : 'off or pending first download'}`);
    });
  },
  guestAttached(context, guest) {
    const { resolve } = firstPageOf.of(context.shell);
    // Resolves on failure too, so a page that cannot run the script does not hold up the lists
    // until the timeout. Later pages resolve the same promise again, without effect.
    guest.once('dom-ready', () => void guest.run(DRAWN, { world: OWN_WORLD }).then(resolve, resolve));
    const set = (count: number) => {
      stopped.set(guest, count);
      if (!context.win.destroyed) tell(context.win, 'vantle:adblock-page', pageBlocking(context, guest));
    };
    // Each event carries an increment, which goes to the process total and to this page's count: 3
    // and then 2 show as 5 for the page.
    guest.on('filtered', (count) => {
      blockingOf.of(context.shell).count(count);
      set((stopped.get(guest) ?? 0) + count);
    });
    // Only a new main document starts again at zero. Frames and moves within the same document
    // keep the count.
    guest.on('committed', ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) set(0);
    });
  },
  refusesNavigation: (context, page, url) => refusesNavigation(context, page, url, judgeFor(context)),
  refusesWindow: (context, opener, { url }) => refusesWindow(context, opener, url, judgeFor(context)),
  popupOpened: (context, popup, opener) => judgeFirstPage(context, popup, opener, judgeFor(context)),
  adblockChosen(on, shell) {
    blockingOf.of(shell).switch(on);
  },
  identityClosed: ({ session }, shell) => blockingOf.of(shell).detach(session),
};

/**
 * Passes a function instead of a list, so that blocking reads the current spared sites whenever it
 * installs a filter. A session that is already attached is left as it is, so several windows may
 * call this.
 */
const attach = ({ shell, identity }: ShellWindowContext): void =>
  blockingOf.of(shell).attach(identity.session, () => sparedSites({ shell, identity }));

/** Judges what the window's pages do on their own. */
const judgeFor =
  (context: ShellWindowContext) =>
  (url: string, from: string, kind?: RequestKind): boolean =>
    isOn(context, siteOf(from)) && blockingOf.of(context.shell).wouldBlock(url, from, kind);
/**
 * This covers the user's choice for the site only; whether blocking runs at all is decided in
 * Blocking.
 */
const isOn = (context: ShellWindowContext, site: string): boolean => !sparedSites(context).includes(site);

function pageBlocking(context: ShellWindowContext, guest: Contents): PageBlocking {
  const site = siteOf(guest.url);
  // A page that has not reported anything yet counts as 0.
  return { webContentsId: guest.id, site, on: isOn(context, site), blocked: stopped.get(guest) ?? 0 };
}
