/** Finds text in a page and all its frames. Each frame finds and marks for itself; here they are strung together. */
import type { PageChannels } from './channels.ts';
import type { Page } from './page.ts';

type Found = { frame: string; top: boolean; count: number };
type Search = {
  id: number;
  text: string;
  found: Found[];
  at: { frame: string; index: number } | null;
  stepped: boolean;
};

const searches = new WeakMap<Page, Search>();
let lastId = 0;
const none = (): Search => ({ id: 0, text: '', found: [], at: null, stepped: false });

export function findIn(page: Page, text: string, { forward, findNext }: { forward: boolean; findNext: boolean }): void {
  const search = searches.get(page);
  if (findNext && search?.text === text) return step(page, search, forward ? 1 : -1);
  if (!search)
    page.on('committed', ({ sameDocument }) => {
      if (!sameDocument) searches.set(page, none());
    }); // what was found is gone
  const id = ++lastId;
  searches.set(page, { ...none(), id, text });
  page.send('quib:find', id, text);
}

export function stopFind(page: Page): void {
  if (searches.has(page)) searches.set(page, none());
  page.send('quib:stop-find');
}

export function hearFound(channels: PageChannels): void {
  channels.listen('quib:found', 'any', ({ contents, frame: { top } }, ...details) => {
    const [id, frame, count, first] = details as [number, string, number, number];
    const page = contents as Page;
    const search = searches.get(page);
    if (search?.id !== id || !count) return;
    if (top) search.found.unshift({ frame, top, count });
    else search.found.push({ frame, top, count });
    // Frames may be faster than the page around them, whose matches come first.
    if (!search.at || (top && !search.stepped)) show(page, search, frame, first);
  });
}

function step(page: Page, search: Search, by: 1 | -1): void {
  const { at, found } = search;
  const place = found.findIndex(({ frame }) => frame === at?.frame);
  if (!at || place < 0) return;
  search.stepped = true;
  const index = at.index + by;
  if (index >= 0 && index < found[place]!.count) return show(page, search, at.frame, index);
  const next = found[(place + by + found.length) % found.length]!;
  show(page, search, next.frame, by > 0 ? 0 : next.count - 1);
}

function show(page: Page, search: Search, frame: string, index: number): void {
  search.at = { frame, index };
  page.send('quib:show-found', frame, index);
}
