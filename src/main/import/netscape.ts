/** The HTML in which nearly every browser exports bookmarks: headings name folders, and the list after one is what is in it. */
import type { ImportFolder } from '../../shared/import-records.ts';
import type { FolderList } from './bookmark-import.ts';
import { decodeHtml, titleFromHtml } from './html-text.ts';

type Level = { title: string; folder: ImportFolder | null };

export function netscapeFolders(source: string, folders: FolderList): void {
  const levels: Level[] = [];
  let named: Level | null = null;
  for (const { tag, attributes, content } of tokens(source)) {
    if (folders.full) return;
    const folder = levels.findLast((level) => level.folder)?.folder ?? null;
    if (tag === 'dl') {
      levels.push(named ?? { title: '', folder: null });
      named = null;
    } else if (tag === '/dl') levels.pop();
    else if (tag === 'h3') {
      const own = !/\b(personal_toolbar|unfiled_bookmarks)_folder\s*=/i.test(attributes);
      named = { title: titleFromHtml(content), folder: folder ? null : folders.add(content, { own }) };
    } else {
      const url = hrefFromAttributes(attributes);
      const path = levels.slice(levels.findLastIndex((level) => level.folder) + 1).map(({ title }) => title);
      if (url) folders.put(folder, path, url, titleFromHtml(content));
    }
  }
}

type Token = { tag: string; attributes: string; content: string };

/** Looks at each character at most twice, even if no tag is ever closed. */
function* tokens(source: string): Generator<Token, void, undefined> {
  const start = /<(\/?dl|h3|a)\b/gi;
  const ends: Record<string, RegExp | null> = { h3: /<\/h3\s*>/gi, a: /<\/a\s*>/gi };
  for (let found = start.exec(source); found; found = start.exec(source)) {
    const tag = found[1]!.toLowerCase();
    const close = source.indexOf('>', start.lastIndex);
    if (close < 0) return;
    const attributes = source.slice(start.lastIndex, close);
    const end = ends[tag];
    if (end === undefined) {
      start.lastIndex = close + 1;
      yield { tag, attributes, content: '' };
    } else if (end) {
      end.lastIndex = close + 1;
      const last = end.exec(source);
      if (last) {
        start.lastIndex = end.lastIndex;
        yield { tag, attributes, content: source.slice(close + 1, last.index) };
      } else ends[tag] = null; // later tags of this name are not closed either
    }
  }
}

function hrefFromAttributes(attributes: string): string {
  const [, double, single, bare] = /\bhref\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i.exec(attributes) ?? [];
  return decodeHtml(double ?? single ?? bare ?? '');
}
