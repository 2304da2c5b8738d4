/**
 * Keeps what people write in pages, in memory alone, for the case that a page ends without their doing: its process or the whole engine
 * crashes, or it hangs and is loaded anew. The next page of the same tab at the same address gets it back.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import { WRITTEN_FIELDS, type WrittenField } from '../../shared/writing.ts';
import { type Capability, perWindow } from '../shell/index.ts';

/** In signs, for all tabs of a window. Those that were written in least recently are the first to go. */
const MOST_TEXT = 10_000_000;
const MOST_TRIES = 8;
const RETRY_MS = 100;

/** `isLeft`: its page has given way to another one. */
type Letter = { page: Contents; url: string; fields: WrittenField[]; size: number; isLeft?: boolean };

/** By tab. */
const letters = perWindow(() => new Map<string, Letter>());
const tabs = new WeakMap<Contents, string>();

export const writing: Capability = {
  name: 'writing',
  start({ platform, contextOf }) {
    return platform.channels.listen(WRITTEN_FIELDS, 'guest', ({ contents, frame }, fields) => {
      const context = contents.window && contextOf(contents.window);
      const tabId = tabs.get(contents);
      if (context && frame.top && tabId) keep(letters.of(context), tabId, contents, fields as WrittenField[]);
    });
  },
  commands: {
    'tab-page': (context, { tabId, webContentsId }) => {
      const page = context.ownedGuest(webContentsId, 'tab-page');
      if (!page) return null;
      tabs.set(page, String(tabId));
      if (page.url) arrived(letters.of(context), page, page.url);
      return null;
    },
    'tab-closed': (context, { tabId }) => {
      letters.of(context).delete(String(tabId));
      return null;
    },
  },
  guestAttached(context, page) {
    const kept = letters.of(context);
    let isInterrupted = false;
    let isStep = false;
    page.on('written', () => void keepWriting(page, []));
    page.on('interrupted', () => {
      isInterrupted = true;
    });
    page.on('navigation-start', (start) => {
      isStep = start.isStep === true;
      if (start.sendsForm) kept.delete(tabs.get(page) ?? '');
    });
    page.on('committed', ({ url, mainFrame, sameDocument, remembered }) => {
      const letter = kept.get(tabs.get(page) ?? '');
      if (!letter || !mainFrame) return;
      if (!sameDocument) arrived(kept, page, url, isInterrupted || isStep || remembered === true);
      else if (letter.page === page && !letter.isLeft) letter.url = url;
      if (!sameDocument) isInterrupted = false;
    });
  },
};

function keep(kept: Map<string, Letter>, tabId: string, page: Contents, fields: WrittenField[]): void {
  kept.delete(tabId);
  if (fields.length === 0) return;
  kept.set(tabId, { page, url: page.url, fields, size: fields.reduce((sum, { value }) => sum + value.length, 0) });
  let size = kept.values().reduce((sum, letter) => sum + letter.size, 0);
  for (const [oldest, letter] of kept) {
    if (size <= MOST_TEXT) break;
    kept.delete(oldest);
    size -= letter.size;
  }
}

/**
 * A new document is in the tab. What was written in the last one belongs to it if it is the same page, and nobody has loaded it anew on
 * purpose. Who followed a link may come back to what they wrote, as the engine brings back plain fields by itself.
 */
function arrived(kept: Map<string, Letter>, page: Contents, url: string, isSame = false): void {
  const tabId = tabs.get(page) ?? '';
  const letter = kept.get(tabId);
  if (!letter) return;
  const isOther = letter.url !== url;
  if (!isOther && letter.page === page && !isSame) return void kept.delete(tabId);
  Object.assign(letter, { page, isLeft: isOther });
  if (isOther) return;
  const isWanted = () => kept.get(tabId) === letter && !letter.isLeft;
  const giveBack = () => isWanted() && keepWriting(page, letter.fields, isWanted);
  if (page.loading) page.once('stop-loading', giveBack);
  else giveBack();
}

/** On a busy machine the engine refuses scripts for a moment, while one process takes a page over from another. */
async function keepWriting(page: Contents, left: WrittenField[], isWanted = () => true): Promise<void> {
  for (let tries = 1; tries <= MOST_TRIES && !page.destroyed && isWanted(); tries++) {
    const isThere = page.call('keep-writing', [left], { world: OWN_WORLD }).then(
      () => true,
      () => false,
    );
    if (await isThere) return;
    await delay(tries * RETRY_MS);
  }
}
