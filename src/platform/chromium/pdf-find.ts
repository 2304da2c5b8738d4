/**
 * Finds text in an open PDF. The engine has no search for embedded pages, but its viewer marks a text and scrolls to it when told the words
 * and those around them. So we search the file's text ourselves, and have the viewer show one match at a time.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from './page.ts';
import { type Match, PdfText } from './pdf-text.ts';

export type FindOptions = { forward: boolean; findNext: boolean };
type Search = {
  /** Null until the viewer has loaded the file. */
  file: PdfText | null;
  wanted: string;
  /** True until the matches of the text that was entered last are known. */
  isNew: boolean;
  matches: Match[];
  at: number;
  /** The last match of the previous search, and how far the file was scrolled when that ended. */
  near: { start: number; scrolled: number };
  /** Steps to other matches that have yet to be taken. */
  steps: number;
  isBusy: boolean;
};

/** How soon a viewer is asked again that is still loading its file. */
const LOADING_MS = 200;
const mark = (texts: string[]) => `(() => {
  const file = viewer.currentController;
  file.highlightTextFragments(${JSON.stringify(texts)});
  return file.getSelectedText().then(() => true); // answered once the text is marked
})()`;

const searches = new WeakMap<Page, Search>();

export function findInPdf(page: Page, wanted: string, { forward, findNext }: FindOptions): void {
  const search = searches.get(page) ?? begin(page);
  if (findNext && wanted === search.wanted) search.steps += forward ? 1 : -1;
  else Object.assign(search, { wanted, isNew: true, steps: 0 });
  void show(page, search);
}

export function stopFindInPdf(page: Page): void {
  const search = searches.get(page);
  if (!search) return;
  Object.assign(search, { wanted: '', isNew: true, steps: 0 });
  void show(page, search);
}

function begin(page: Page): Search {
  const search = {
    file: null,
    wanted: '',
    isNew: false,
    matches: [],
    at: 0,
    near: { start: 0, scrolled: 0 },
    steps: 0,
    isBusy: false,
  };
  searches.set(page, search);
  page.onceLeft(() => {
    stopFindInPdf(page);
    searches.delete(page);
    page.emit('found', true);
  });
  return search;
}

/** One match at a time: in long files each takes the viewer a moment, and only the last one that was requested counts. */
async function show(page: Page, search: Search): Promise<void> {
  if (search.isBusy) return;
  search.isBusy = true;
  while (!page.destroyed && (search.isNew || search.steps !== 0)) {
    if (search.wanted && !search.file) {
      const text = await page.readPdf();
      if (text === null) await wait(LOADING_MS);
      else search.file = new PdfText(text);
      continue;
    }
    await page.askPdf(mark(await next(page, search)));
  }
  search.isBusy = false;
}

/** What the viewer is to mark. Matches that it can't tell from earlier ones are skipped. */
async function next(page: Page, search: Search): Promise<string[]> {
  const { file, wanted, isNew } = search;
  if (isNew) {
    const shown = search.matches[search.at]?.start;
    search.isNew = false;
    search.matches = file && wanted ? file.find(wanted) : [];
    if (wanted) page.emit('found', search.matches.length > 0);
    else if (shown !== undefined) search.near = { start: shown, scrolled: await scrolled(page) };
    if (!file || search.matches.length === 0) return [];
    const from = shown ?? (await textInView(page, search.near, file));
    search.at = Math.max(
      search.matches.findIndex(({ start }) => start >= from),
      0,
    );
  }
  const { matches, steps } = search;
  search.steps = 0;
  if (!file || matches.length === 0) return [];
  const by = steps < 0 ? -1 : 1;
  search.at = (((search.at + steps) % matches.length) + matches.length) % matches.length;
  for (let left = matches.length; left > 0; left--) {
    const texts = file.describe(matches[search.at]!);
    if (texts.length > 0) return texts;
    search.at = (search.at + by + matches.length) % matches.length;
  }
  return [];
}

/** Roughly, since the viewer does not tell where a page's text begins; exactly if the user has not scrolled since the previous search. */
const textInView = async (page: Page, near: Search['near'], file: PdfText): Promise<number> =>
  near.start + ((await scrolled(page)) - near.scrolled) * file.length;

const scrolled = async (page: Page): Promise<number> =>
  (await page.askPdf<number>('viewer.viewport.position.y / viewer.viewport.contentSize.height')) ?? 0;
