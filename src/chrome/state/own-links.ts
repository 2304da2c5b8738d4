/**
 * Tabs whose page was opened by a link on its own site. Some servers give their files only to requests that say so, which the engine leaves
 * out when a tab opens by itself, also after the tab slept or the browser restarted.
 */
import { pageStorage, readJson, writeJson } from './storage.ts';
import { numberOf } from './tab-places.ts';

/** "new": the link opened the tab, so not even the first request said so. "same": it was followed within the tab. */
const KEYS = { new: 'own-links', same: 'followed-links' };
type Kind = keyof typeof KEYS;
const MOST = 300;

/** By tab, the address as a number. */
type Links = Record<string, number>;

const isLinks = (value: unknown): value is Links =>
  typeof value === 'object' && value !== null && Object.values(value).every(Number.isInteger);
const read = (kind: Kind): Links => readJson(pageStorage(), KEYS[kind], isLinks) ?? {};

export const isOwnLink = (tabId: string, url: string, kind: Kind = 'new'): boolean =>
  read(kind)[tabId] === numberOf(url);

export function noteOwnLink(tabId: string, url: string, kind: Kind = 'new'): void {
  const { [tabId]: known, ...others } = read(kind);
  const page = numberOf(url);
  if (known === page) return;
  writeJson(pageStorage(), KEYS[kind], Object.fromEntries([...Object.entries(others), [tabId, page]].slice(-MOST)));
}

export function forgetOwnLink(tabId: string): void {
  for (const kind of ['new', 'same'] as const) {
    const { [tabId]: known, ...others } = read(kind);
    if (known !== undefined) writeJson(pageStorage(), KEYS[kind], others);
  }
}
