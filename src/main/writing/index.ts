/**
 * Keeps what people type in pages, in case a page ends without their doing: its process or the whole engine crashes, it hangs and is
 * reloaded, or the system ends the browser. The next page of the same tab at the same address gets it back.
 */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import { WRITTEN_FIELDS, type WrittenField } from '../../shared/writing.ts';
import { dockScope } from '../dock/index.ts';
import { type Capability, perIdentity, perWindow, type ShellWindowContext } from '../shell/index.ts';
import { LastLetters, type Words } from './last-letters.ts';

/** In characters, for all tabs of a window. The least recently edited ones are dropped first. */
const MOST_TEXT = 10_000_000;
const MOST_TRIES = 15;
const RETRY_MS = 100;
/** The load was stopped, and the page at hand stays. */
const ABORTED = -3;

/**
 * `isLeft`: its page has given way to another one. `isSent`: it is on its way to a server. `owed`: stands for the document that has yet to
 * get its words back.
 */
type Letter = Words & { page: Contents | null; size: number; isLeft?: boolean; isSent?: boolean; owed?: object | null };

/** By tab. */
const letters = perWindow(() => new Map<string, Letter>());
const tabs = new WeakMap<Contents, string>();
const lastLetters = perIdentity(({ id, root, ends }, shell) => {
  const isTab = (tabId: string) => dockScope(shell, id).current.tabs.some((tab) => tab.id === tabId);
  const file = root && join(root, 'letters.json'); // private windows have none
  return ends.adopt(new LastLetters(file, shell.platform.secrets, isTab), (last) => last.close());
});
const lastOf = ({ shell, identity }: ShellWindowContext) => lastLetters.of(shell, identity);

export const writing: Capability = {
  name: 'writing',
  start({ platform, contextOf }) {
    return platform.channels.listen(WRITTEN_FIELDS, 'guest', ({ contents, frame, document }, fields) => {
      if (document.gone.aborted) return; // the next page is already there, and would get this text
      const context = contents.window && contextOf(contents.window);
      const tabId = tabs.get(contents);
      if (context && frame.top && tabId) keep(context, tabId, contents, fields as WrittenField[]);
    });
  },
  commands: {
    'tab-page': (context, { tabId, webContentsId }) => {
      const page = context.ownedGuest(webContentsId, 'tab-page');
      if (!page) return null;
      const id = String(tabId);
      tabs.set(page, id);
      const last = letters.of(context).has(id) ? undefined : lastOf(context).take(id);
      if (last) letters.of(context).set(id, { ...last, page: null, size: sizeOf(last.fields) });
      if (page.url) arrived(context, page, page.url);
      return null;
    },
    'tab-closed': (context, { tabId }) => {
      forget(context, String(tabId));
      return null;
    },
  },
  windowClosing(context) {
    for (const tabId of letters.of(context).keys()) lastOf(context).leave(tabId); // the tab lives on elsewhere, and at the next start
  },
  guestAttached(context, page) {
    const tabOf = () => tabs.get(page) ?? '';
    let isInterrupted = false;
    let isStep = false;
    page.on('written', () => void keepWriting(page, []));
    page.on('interrupted', () => {
      isInterrupted = true;
    });
    page.on('navigation-start', (start) => {
      isStep = start.isStep === true;
      const letter = letters.of(context).get(tabOf());
      if (letter) letter.isSent = start.sendsForm === true;
    });
    page.on('failed-load', ({ code, mainFrame }) => {
      const letter = letters.of(context).get(tabOf());
      if (letter && mainFrame && code !== ABORTED) Object.assign(letter, { isSent: false, owed: {} }); // no page has taken it, nor the server
    });
    page.on('committed', ({ url, mainFrame, sameDocument, remembered }) => {
      const letter = letters.of(context).get(tabOf());
      if (!letter || !mainFrame) return;
      if (!sameDocument && letter.isSent) forget(context, tabOf());
      else if (!sameDocument) arrived(context, page, url, isInterrupted || isStep || remembered === true);
      else if (letter.page === page && !letter.isLeft) lastOf(context).set(tabOf(), Object.assign(letter, { url }));
      if (!sameDocument) isInterrupted = false;
    });
  },
};

function keep(context: ShellWindowContext, tabId: string, page: Contents, fields: WrittenField[]): void {
  const kept = letters.of(context);
  forget(context, tabId);
  if (fields.length === 0) return;
  const letter = { page, url: page.url, fields, size: sizeOf(fields) };
  kept.set(tabId, letter);
  lastOf(context).set(tabId, letter);
  let size = kept.values().reduce((sum, letter) => sum + letter.size, 0);
  for (const [oldest, letter] of kept) {
    if (size <= MOST_TEXT) break;
    forget(context, oldest);
    size -= letter.size;
  }
}

const sizeOf = (fields: WrittenField[]): number => fields.reduce((sum, { value }) => sum + value.length, 0);

function forget(context: ShellWindowContext, tabId: string): void {
  if (letters.of(context).delete(tabId)) lastOf(context).delete(tabId);
}

/**
 * A new document is in the tab. It gets the text typed in the last one if it is the same page and was not deliberately reloaded. If the
 * user followed a link, they may come back to their text, just as the engine restores plain fields.
 */
function arrived(context: ShellWindowContext, page: Contents, url: string, isSame = false): void {
  const kept = letters.of(context);
  const tabId = tabs.get(page) ?? '';
  const letter = kept.get(tabId);
  if (!letter) return;
  const isOther = letter.url !== url;
  if (!isOther && letter.page === page && !isSame && !letter.owed) return forget(context, tabId);
  const owed = isOther ? null : {};
  Object.assign(letter, { page, isLeft: isOther, owed });
  if (!owed) return;
  const isWanted = () => kept.get(tabId) === letter && letter.owed === owed;
  const giveBack = async () => {
    if (isWanted() && (await keepWriting(page, letter.fields, isWanted)) && isWanted()) letter.owed = null;
  };
  if (page.loading) page.once('stop-loading', giveBack);
  else giveBack();
}

/**
 * Returns whether the page got the message. On a busy machine, the engine refuses scripts while a page moves from one process to another.
 */
async function keepWriting(page: Contents, left: WrittenField[], isWanted = () => true): Promise<boolean> {
  for (let tries = 1; tries <= MOST_TRIES && !page.destroyed && isWanted(); tries++) {
    const isThere = page.call('keep-writing', [left], { world: OWN_WORLD }).then(
      () => true,
      () => false,
    );
    if (await isThere) return true;
    await delay(tries * RETRY_MS);
  }
  return false;
}
