/**
 * Finds text in a page and all its frames. Each frame finds and marks for itself; here their matches are put in the order in which
 * they are read. Frames answer in their own time, and some come while the page still loads.
 */
import type { FoundInFrame } from '../../shared/guest-reports.ts';
import { PDF_VIEWER } from '../../shared/page-questions.ts';
import type { PageChannels } from './channels.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';
import { PdfSearch } from './pdf-find.ts';

type Place = { frame: string; index: number };
type Search = {
  id: number;
  text: string;
  found: FoundInFrame[];
  at: Place | null;
  stepped: boolean;
  /** How many frames have yet to answer. */
  awaited: number;
  /** Steps to the next or previous match that were requested before the matches were known. */
  steps: (1 | -1)[];
  patience: NodeJS.Timeout | undefined;
};

/** How long a frame may take to answer, so that a hung one does not block the search. */
const ANSWER_MS = 1000;

const searches = new WeakMap<Page, Search>();
/** The open PDFs of each page that has been searched, by the frames that show them. */
const files = new WeakMap<Page, Map<string, PdfSearch>>();
let lastId = 0;

export function findIn(page: Page, text: string, { forward, findNext }: { forward: boolean; findNext: boolean }): void {
  const search = searches.get(page);
  if (findNext && search?.text === text) {
    search.steps.push(forward ? 1 : -1);
    return goOn(page, search);
  }
  if (!search) {
    page.on('committed', ({ mainFrame, sameDocument }) => {
      if (!mainFrame || sameDocument) return;
      start(page, ''); // the matches are gone
      page.emit('found', true);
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
  showInFiles(page, null);
}

export function hearFound(channels: PageChannels): void {
  channels.listen('quib:found', 'any', async ({ contents, frame, document }, ...details) => {
    const [id, found] = details as [number, FoundInFrame];
    const page = contents as Page;
    const search = searches.get(page);
    if (search?.id !== id) return;
    if (frame.origin !== PDF_VIEWER) return take(page, search, found);
    // Our script there only sees the viewer's own page.
    const file = fileIn(page, found.frame, (frame as FrameRecord).id, document.gone);
    const inFile = await file.find(search.text, () => searches.get(page) === search);
    if (inFile) take(page, search, { ...found, ...inFile });
  });
}

function take(page: Page, search: Search, found: FoundInFrame): void {
  search.awaited--;
  const { frame, path, count, first } = found;
  const others = search.found.filter((one) => one.path.join() !== path.join()); // the frame may have a new document
  search.found = [...others, found];
  // Frames may answer before the page around them, but the first match to show is the page's own.
  if (count > 0 && !search.stepped && (!search.at || path.length === 0)) show(page, search, { frame, index: first });
  else if (search.at?.frame !== frame) void files.get(page)?.get(frame)?.show(null); // what the previous search has marked
  if (search.awaited <= 0) page.emit('found', search.found.some(hasMatches));
  goOn(page, search);
}

function fileIn(page: Page, frame: string, frameId: string, gone: AbortSignal): PdfSearch {
  const open = files.get(page) ?? new Map<string, PdfSearch>();
  files.set(page, open);
  const known = open.get(frame);
  if (known) return known;
  const file = new PdfSearch(() => page.framesAt(frameId), gone);
  open.set(frame, file);
  gone.addEventListener('abort', () => open.delete(frame));
  return file;
}

function showInFiles(page: Page, at: Place | null): void {
  for (const [frame, file] of files.get(page) ?? []) void file.show(at?.frame === frame ? at.index : null);
}

const hasMatches = ({ count }: FoundInFrame): boolean => count > 0;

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

/** Takes the queued steps once all frames have answered. The page itself is always waited for. */
function goOn(page: Page, search: Search): void {
  clearTimeout(search.patience);
  if (search.steps.length === 0) return;
  if (search.awaited > 0) {
    search.patience = setTimeout(() => {
      if (search.found.some(({ path }) => path.length === 0)) search.awaited = 0;
      goOn(page, search);
    }, ANSWER_MS);
    return;
  }
  const places = inOrder(search.found);
  const now = places.findIndex(({ frame, index }) => frame === search.at?.frame && index === search.at.index);
  const by = search.steps.splice(0).reduce<number>((sum, step) => sum + step, 0);
  if (now < 0) return; // nothing was found
  search.stepped = true;
  const at = (place: number) => places[((place % places.length) + places.length) % places.length]!;
  const canShow = ({ frame, index }: Place) => files.get(page)?.get(frame)?.canShow(index) ?? true;
  let next = now + by;
  for (let left = places.length; left > 0 && !canShow(at(next)); left--) next += by < 0 ? -1 : 1;
  show(page, search, at(next));
}

/** The matches in reading order: a frame's matches come where the frame is in the page. */
function inOrder(found: FoundInFrame[], path: number[] = []): Place[] {
  const isAt = (one: FoundInFrame, place: number[]) => place.every((step, depth) => one.path[depth] === step);
  const own = found.find((one) => one.path.length === path.length && isAt(one, path));
  const below = [
    ...new Set(
      found.filter((one) => one.path.length > path.length && isAt(one, path)).map((one) => one.path[path.length]!),
    ),
  ];
  const before = (inner: number) => own?.before[inner] ?? own?.count ?? 0;
  below.sort((a, b) => before(a) - before(b) || a - b);
  const places: Place[] = [];
  let index = 0;
  const addOwn = (end: number) => {
    for (; own && index < end; index++) places.push({ frame: own.frame, index });
  };
  for (const inner of below) {
    addOwn(before(inner));
    places.push(...inOrder(found, [...path, inner]));
  }
  addOwn(own?.count ?? 0);
  return places;
}

function show(page: Page, search: Search, at: Place): void {
  search.at = at;
  page.send('quib:show-found', at.frame, at.index);
  showInFiles(page, at);
}
