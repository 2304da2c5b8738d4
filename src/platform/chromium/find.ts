/**
 * Finds text in a page and all its frames. Each frame finds and marks for itself; here they are strung together. They answer in
 * their own time, and some come while the page still loads.
 */
import type { PageChannels } from './channels.ts';
import type { Page } from './page.ts';

type Found = { frame: string; top: boolean; count: number };
type Search = {
  id: number;
  text: string;
  found: Found[];
  at: { frame: string; index: number } | null;
  stepped: boolean;
  /** How many frames have not answered yet. */
  awaited: number;
  /** Asked for before it was known where they lead. */
  steps: (1 | -1)[];
  patience: NodeJS.Timeout | undefined;
};

/** A frame that hangs keeps nobody from going on. */
const ANSWER_MS = 1000;

const searches = new WeakMap<Page, Search>();
let lastId = 0;

export function findIn(page: Page, text: string, { forward, findNext }: { forward: boolean; findNext: boolean }): void {
  const search = searches.get(page);
  if (findNext && search?.text === text) {
    search.steps.push(forward ? 1 : -1);
    return goOn(page, search);
  }
  if (!search) {
    page.on('committed', ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) start(page, ''); // what was found is gone
    });
    page.onJoined((tell) => {
      const current = searches.get(page);
      if (!current?.text) return;
      current.awaited++;
      tell('quib:find', current.id, current.text);
    });
  }
  const begun = start(page, text);
  begun.awaited = page.sendNow('quib:find', begun.id, text);
}

export function stopFind(page: Page): void {
  if (searches.has(page)) start(page, '');
  page.send('quib:stop-find');
}

export function hearFound(channels: PageChannels): void {
  channels.listen('quib:found', 'any', ({ contents, frame: { top } }, ...details) => {
    const [id, frame, count, first] = details as [number, string, number, number];
    const page = contents as Page;
    const search = searches.get(page);
    if (search?.id !== id) return;
    search.awaited--;
    if (count) {
      if (top) search.found.unshift({ frame, top, count });
      else search.found.push({ frame, top, count });
      // Frames may be faster than the page around them, whose matches come first.
      if (!search.at || (top && !search.stepped)) show(page, search, frame, first);
    }
    goOn(page, search);
  });
}

function start(page: Page, text: string): Search {
  clearTimeout(searches.get(page)?.patience);
  const search: Search = {
    id: ++lastId,
    text,
    found: [],
    at: null,
    stepped: false,
    awaited: 0,
    steps: [],
    patience: undefined,
  };
  searches.set(page, search);
  return search;
}

/** Takes the steps that wait. One past the last match that is known waits for the frames that have not answered. */
function goOn(page: Page, search: Search, isLate = false): void {
  const { steps, found } = search;
  const isKnown = search.awaited <= 0 || isLate;
  while (steps.length > 0) {
    const by = steps[0]!;
    const place = found.findIndex(({ frame }) => frame === search.at?.frame);
    const next = found[place + by];
    const index = (search.at?.index ?? 0) + by;
    const isWithin = place >= 0 && index >= 0 && index < found[place]!.count;
    if (!isKnown && (!found[0]?.top || !(isWithin || next))) break;
    steps.shift();
    if (place < 0) continue; // nothing was found
    search.stepped = true;
    const { frame, count } = isWithin ? found[place]! : (next ?? found[by > 0 ? 0 : found.length - 1]!);
    show(page, search, frame, isWithin ? index : by > 0 ? 0 : count - 1);
  }
  clearTimeout(search.patience);
  if (steps.length > 0) search.patience = setTimeout(goOn, ANSWER_MS, page, search, true);
}

function show(page: Page, search: Search, frame: string, index: number): void {
  search.at = { frame, index };
  page.send('quib:show-found', frame, index);
}
